import { windowAdapter } from '../home';
import type { UpdateAnswer, UpdateEvent } from '../vocabulary';
import { UpdateFlow } from './flow';

let flow: UpdateFlow | undefined;

/** For the sign-in and for the way into class. */
export function checkUpdate(event: UpdateEvent): Promise<UpdateAnswer> {
  flow ??= new UpdateFlow(windowAdapter.home.generation);
  return flow.checkUpdate(event);
}
