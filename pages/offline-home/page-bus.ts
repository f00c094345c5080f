import { Events } from '../../src/vocabulary/emitter';

export interface HomeEvents {
  /** Asks the client whether there is a network. */
  checkOnline: [];
  /** The client's answer. */
  check_is_online: [isOnline: boolean];
  /** Presses a button of the window's header. Only the service's code emits it. */
  retMax: [action: 'refresh' | 'min' | 'max' | 'recover' | 'close'];
}

export const GLOBAL_BUS = new Events<HomeEvents>();
