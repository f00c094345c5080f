/** Keyed events among the pages of a classroom window. */
import { RoomBusEvent } from '../vocabulary/bus-events';
import { RoomViewEvent } from '../vocabulary/view-events';
import type { RoomHost } from './host';

interface BusMessage {
  key: string;
  data?: unknown;
}
// biome-ignore lint/suspicious/noExplicitAny: every event has its own data
type Handler = (data: any) => void;

const EVENT = RoomViewEvent.listenToEventBusChange;

export class EventBus {
  private readonly subscriptions = new Map<string, (() => void)[]>();

  constructor(private readonly bus: Partial<RoomHost['invokeEmitOn']>) {}

  /** Reaches every page of the window, this one included; from the window's own page only itself. */
  $emit(key: RoomBusEvent, data?: unknown): void {
    if (key === RoomBusEvent.SHOW_MY_VIDEO) console.log('[事件流触发] emit SHOW_MY_VIDEO');
    this.bus.emit?.(EVENT, { key, data });
  }

  $on(key: RoomBusEvent, handler: Handler): void {
    if (key === RoomBusEvent.SHOW_MY_VIDEO) console.log('[事件流监听] on SHOW_MY_VIDEO');
    const stop = this.bus.on?.(EVENT, (message: BusMessage) => {
      if (message?.key === key) handler(message.data);
    });
    if (stop) this.subscriptions.set(key, [...(this.subscriptions.get(key) ?? []), stop]);
  }

  /** Ends all that `$on` began for the key. */
  $off(key: RoomBusEvent): void {
    for (const stop of this.subscriptions.get(key) ?? []) stop();
    this.subscriptions.delete(key);
  }
}
