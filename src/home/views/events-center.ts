/** Named events among the home page, the views over it and the main process; the main process's end. */
import { randomUUID } from 'node:crypto';
import { EventsCenter, eventKeyOf, noHandlerMessage } from '../../base/events/named-events';
import { serve } from '../../network/serve-channels';
import { messages } from '../../shell';
import type { Page, Unsubscribe } from '../../shell/types';
import {
  EVENTS_CENTER_CHANNEL,
  type EventsCenterPush,
  type EventsCenterRecord,
  type EventsCenterReply,
  eventsCenterRequests,
  Participant,
} from '../../vocabulary/contracts/before-class-views';
import { PageContentsPool } from './page-contents-pool';

const ANSWER_LIMIT_MS = 3000;

type Names = string | string[];
// biome-ignore lint/suspicious/noExplicitAny: every event has its own arguments
type SenderHandler = (sender: Page | undefined, ...args: any[]) => unknown;
type Invocation = Pick<EventsCenterRecord, 'toName' | 'eventName' | 'payload' | 'timeout'>;

const { MAIN, ALL, SELF } = Participant;
const asList = (names: Names) => (Array.isArray(names) ? names : [names]);

export class MainEventsCenter extends EventsCenter {
  private readonly pool = new PageContentsPool();
  private readonly senderHandlers = new Map<string, SenderHandler>();
  private stopServing: Unsubscribe | undefined;

  /** Begins to take events and questions from pages. */
  start(): void {
    this.stopServing ??= serve(messages, eventsCenterRequests, {
      [EVENTS_CENTER_CHANNEL]: ({ page }, record) => this.receive(page, record),
    });
  }

  /** Registers a handler that also gets the asking page, or undefined when the main process itself asks. */
  handleFrom(event: string, handler: SenderHandler): this {
    this.senderHandlers.set(event, handler);
    return this;
  }

  addPageContents(name: string, page: Page): void {
    this.pool.add(name, page);
  }

  removePageContents(nameOrId: string | number): boolean {
    return this.pool.remove(nameOrId);
  }

  /** The name "*" reaches every page, and the main process's own listeners. */
  emitTo(toName: Names, eventName: Names, ...payload: unknown[]): void {
    if (toName === ALL) this.emit(eventName, ...payload);
    const names = toName === ALL ? this.pool.getAllNames() : asList(toName);
    for (const name of names) this.push(name, MAIN, eventName, payload);
  }

  /** Returns the handler's result; for several targets or events, a list of results. */
  invokeTo(toName: Names, eventName: Names, ...payload: unknown[]): Promise<unknown> {
    return this.invokeTargets(MAIN, { toName, eventName, payload });
  }

  /** Takes a page's event or question; only pages with a name take part. */
  private async receive(page: Page, record: EventsCenterRecord): Promise<unknown> {
    const fromName = this.pool.getName(page.id);
    if (fromName === undefined || !record) return undefined;
    const { type = 'NORMAL', eventName } = record;
    const payload = Array.isArray(record.payload) ? record.payload : [];
    if (type !== 'NORMAL') return this.invokeTargets(fromName, { ...record, payload });
    for (const targetName of this.targetNamesOf(record.toName)) {
      if (targetName === MAIN) for (const name of asList(eventName)) this.deliver(fromName, name, payload);
      else this.push(targetName, fromName, eventName, payload);
    }
    return undefined;
  }

  private targetNamesOf(toName: Names): string[] {
    return toName === ALL ? [MAIN, ...this.pool.getAllNames()] : asList(toName);
  }

  private push(targetName: string, fromName: string, eventName: Names, payload: unknown[]): void {
    const message: EventsCenterPush = {
      fromName: fromName === targetName ? SELF : fromName,
      eventName,
      payload,
    };
    this.pool.get(targetName)?.send(EVENTS_CENTER_CHANNEL, { type: 'NORMAL', ...message });
  }

  private async invokeTargets(
    fromName: string,
    { toName, eventName, payload, timeout }: Invocation,
  ): Promise<unknown> {
    const eventNames = asList(eventName);
    const results = await Promise.all(
      this.targetNamesOf(toName).map(targetName =>
        targetName === MAIN
          ? this.invokeHere(fromName, eventNames, payload)
          : this.invokePage(
              targetName,
              { fromName: fromName === targetName ? SELF : fromName, eventName, payload },
              timeout,
            ),
      ),
    );
    const isOneEvent = !Array.isArray(eventName);
    const resultOf = (answers: unknown[]) => (isOneEvent ? answers[0] : answers);
    const isOneTarget = !Array.isArray(toName) && toName !== ALL;
    return isOneTarget ? resultOf(results[0]!) : results.map(resultOf);
  }

  private invokeHere(fromName: string, eventNames: string[], payload: unknown[]): Promise<unknown[]> {
    const sourceName = fromName === MAIN ? SELF : fromName;
    return Promise.all(
      eventNames.map(async name => {
        const senderHandler = this.senderHandlers.get(name);
        if (senderHandler) return senderHandler(this.pool.get(fromName), ...payload);
        const handler = this.handlerOf(sourceName, name);
        if (!handler) throw new Error(noHandlerMessage(name));
        return handler(...payload);
      }),
    );
  }

  /** Asks a page. When there is no page of that name, the answer is empty and comes at once. */
  private invokePage(
    targetName: string,
    push: EventsCenterPush,
    limitMs = ANSWER_LIMIT_MS,
  ): Promise<unknown[]> {
    const page = this.pool.get(targetName);
    if (!page) return Promise.resolve([]);
    const handlerName = eventKeyOf(EVENTS_CENTER_CHANNEL, randomUUID());
    return new Promise((resolve, reject) => {
      const finish = (settle: () => void) => {
        clearTimeout(timer);
        stopListening();
        settle();
      };
      const fail = (code: number, message: string) =>
        finish(() => reject(Object.assign(new Error(message), { code })));
      const timer = setTimeout(
        () => fail(408, `Listen to the response of window ${targetName} timeout`),
        Math.min(Number(limitMs) || ANSWER_LIMIT_MS, 60_000),
      );
      const stopListening = messages.handle(handlerName, (event, reply: EventsCenterReply) => {
        if (event.page !== page) throw new Error(`nobody answers "${handlerName}"`);
        if (reply.code === 200) finish(() => resolve(reply.payload ?? []));
        else fail(reply.code, reply.message);
      });
      page.send(EVENTS_CENTER_CHANNEL, { type: 'RESPONSIVE', handlerName, ...push });
    });
  }
}
