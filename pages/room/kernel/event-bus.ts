/** Keyed events among the pages of a classroom window. */
import { Events } from '../../../src/vocabulary/emitter';
import { RoomBusEvent } from '../vocabulary/bus-events';
import { RoomViewEvent } from '../vocabulary/view-events';
import type { RoomHost } from './host';

interface BusMessage {
  key: string;
  data?: unknown;
}
// biome-ignore lint/suspicious/noExplicitAny: every event has its own data
type Data = any;

const EVENT = RoomViewEvent.listenToEventBusChange;

export class EventBus {
  private readonly events = new Events<Record<string, [Data]>>();
  private isListening = false;

  constructor(private readonly bus: Partial<RoomHost['invokeEmitOn']>) {}

  /** Sends an event to every page of the window, this one included. The window's host page reaches only itself. */
  $emit(key: RoomBusEvent, data?: unknown): void {
    if (key === RoomBusEvent.SHOW_MY_VIDEO) console.log('[事件流触发] emit SHOW_MY_VIDEO');
    this.bus.emit?.(EVENT, { key, data });
  }

  $on(key: RoomBusEvent, handler: (data: Data) => void): void {
    if (key === RoomBusEvent.SHOW_MY_VIDEO) console.log('[事件流监听] on SHOW_MY_VIDEO');
    this.events.on(key, handler);
    if (this.isListening) return;
    this.isListening = true;
    this.bus.on?.(EVENT, (message: BusMessage) => {
      if (message) this.events.emit(message.key, message.data);
    });
  }

  /** Ends all that `$on` began for the key. */
  $off(key: RoomBusEvent): void {
    this.events.off(key);
  }
}
