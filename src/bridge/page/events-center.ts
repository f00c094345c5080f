import { callHandler, EventsCenter, noHandlerMessage } from '../../base/events/named-events';
import type { PagePort } from '../../shell/page';
import {
  EVENTS_CENTER_CHANNEL,
  type EventsCenterPush,
  type EventsCenterReply,
  type eventsCenterRequests,
} from '../../vocabulary/contracts/before-class-views';
import { toTypedPort } from './typed-port';

type Names = string | string[];
type Operations = Pick<
  PageEventsCenter,
  | 'on'
  | 'once'
  | 'off'
  | 'emit'
  | 'emitTo'
  | 'invoke'
  | 'invokeTo'
  | 'handle'
  | 'handleOnce'
  | 'removeHandler'
>;

/** A page's end of the named events among the home page, the views over it and the main process. */
export class PageEventsCenter extends EventsCenter {
  private readonly port;

  constructor(private readonly plainPort: Pick<PagePort, 'on' | 'request' | 'send' | 'requestSync'>) {
    super();
    this.port = toTypedPort<typeof eventsCenterRequests>(plainPort as PagePort);
    plainPort.on(EVENTS_CENTER_CHANNEL, push => void this.receive(push));
  }

  emitTo(toName: Names, eventName: Names, ...payload: unknown[]): void {
    this.port
      .request(EVENTS_CENTER_CHANNEL, { type: 'NORMAL', toName, eventName, payload })
      .catch(error => console.error(EVENTS_CENTER_CHANNEL, String(eventName), error));
  }

  /** Resolves to the handler's result, or to a list of results if there are several targets or events. */
  invokeTo(toName: Names, eventName: Names, ...payload: unknown[]): Promise<unknown> {
    return this.port.request(EVENTS_CENTER_CHANNEL, { type: 'RESPONSIVE', toName, eventName, payload });
  }

  /** The operations as functions that pages may copy and call by themselves. */
  get operations(): Operations {
    return {
      on: this.on.bind(this),
      once: this.once.bind(this),
      off: this.off.bind(this),
      emit: this.emit.bind(this),
      emitTo: this.emitTo.bind(this),
      invoke: this.invoke.bind(this),
      invokeTo: this.invokeTo.bind(this),
      handle: this.handle.bind(this),
      handleOnce: this.handleOnce.bind(this),
      removeHandler: this.removeHandler.bind(this),
    };
  }

  private async receive({ type, fromName, eventName, payload, handlerName }: EventsCenterPush) {
    const names = Array.isArray(eventName) ? eventName : [eventName];
    if (type !== 'RESPONSIVE') {
      for (const name of names) this.deliver(fromName, name, payload);
    } else if (handlerName) {
      await this.plainPort.request(handlerName, await this.answer(fromName, names, payload));
    }
  }

  private async answer(fromName: string, names: string[], payload: unknown[]): Promise<EventsCenterReply> {
    const handlers = names.map(name => ({ name, handler: this.handlerOf(fromName, name) }));
    const missingHandler = handlers.find(({ handler }) => !handler);
    if (missingHandler) return { code: 404, message: noHandlerMessage(missingHandler.name) };
    const results = handlers.map(({ name, handler }) => callHandler(name, handler!, payload));
    return { code: 200, message: '', payload: await Promise.all(results) };
  }
}
