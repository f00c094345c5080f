import type { ProcessGoneDetails } from '../../shell/types';
import type { ClassSignal, DeliveryOptions, OfflineJobResponse, SOCKET_CHANNEL } from '../../vocabulary';
import type { ArgumentsOf } from '../../vocabulary/contracts/channel';
import type { systemRequests } from '../../vocabulary/contracts/second-generation';
import { EventLog } from '../log/logger';
import type { LifecycleEvents } from './lifecycle-hub';

/** Any function, unless `Args` says what it takes. */
export type Listener<Args extends unknown[] = never[]> = (...args: Args) => unknown;

/** The arguments of each event. */
type EventTable = Record<string, unknown[]>;
type NoEvents = Record<never, []>;

interface Registration {
  listener: Listener;
  isOnce: boolean;
  isSpent?: boolean;
}

/**
 * One namespace of the bus, or the events without a namespace. Without a table of its events, it takes any event with
 * any arguments.
 */
export interface EventNamespace<Events extends EventTable = EventTable> {
  /** A listener that is already registered for the event is not added again. */
  on<E extends keyof Events & string>(event: E, listener: Listener<Events[E]>): void;
  once<E extends keyof Events & string>(event: E, listener: Listener<Events[E]>): void;
  /**
   * Returns whether the event had listeners, or undefined if one threw. The listeners after that one are not called.
   */
  emit<E extends keyof Events & string>(event: E, ...args: Events[E]): boolean | undefined;
  /** Settles when every listener has; a failing one is logged and does not stop the others. */
  emitAsync<E extends keyof Events & string>(event: E, ...args: Events[E]): Promise<void>;
  off<E extends keyof Events & string>(event: E, listener: Listener<Events[E]>): void;
  removeAllListeners(event?: keyof Events & string): void;
  namespace(name?: string): EventNamespace;
}

const callListener = (listener: Listener, args: unknown[]) => (listener as Listener<unknown[]>)(...args);

/** The main process's publish and subscribe bus. Events of a namespace travel as "namespace::event". */
export class GlobalEventManager {
  private static instance: GlobalEventManager | undefined;
  private readonly registrations = new Map<string, Registration[]>();
  private readonly namespaces = new Map<string, EventNamespace>();

  static getInstance(): GlobalEventManager {
    GlobalEventManager.instance ??= new GlobalEventManager();
    return GlobalEventManager.instance;
  }

  namespace<Events extends EventTable>(name?: string): EventNamespace<Events> {
    if (!name) return this.makeNamespace('');
    let namespace = this.namespaces.get(name);
    if (!namespace) {
      namespace = this.makeNamespace(`${name}::`);
      this.namespaces.set(name, namespace);
    }
    return namespace as EventNamespace<Events>;
  }

  private makeNamespace<Events extends EventTable>(prefix: string): EventNamespace<Events> {
    return {
      on: (event, listener) => {
        if (prefix) EventLog.debug('创建命名空间，监听事件名称', prefix + event);
        this.add(prefix, event, { listener, isOnce: false });
      },
      once: (event, listener) => this.add(prefix, event, { listener, isOnce: true }),
      emit: (event, ...args) => this.emit(prefix, event, args),
      emitAsync: (event, ...args) => this.emitAsync(prefix + event, args),
      off: (event, listener) => this.remove(prefix + event, listener),
      removeAllListeners: event => this.removeAll(prefix, event),
      namespace: name => this.namespace(name),
    };
  }

  private add(prefix: string, eventName: string, registration: Registration): void {
    const registrations = this.registrations.get(prefix + eventName) ?? [];
    if (registrations.some(({ listener }) => listener === registration.listener)) {
      EventLog.debug(`事件监听器 ${registration.isOnce ? 'once' : 'on'}: ${eventName} 已经注册过`);
      return;
    }
    this.registrations.set(prefix + eventName, [...registrations, registration]);
  }

  private remove(fullName: string, listener: Listener): void {
    const remaining = (this.registrations.get(fullName) ?? []).filter(
      registration => registration.listener !== listener,
    );
    if (remaining.length > 0) this.registrations.set(fullName, remaining);
    else this.registrations.delete(fullName);
  }

  private removeAll(prefix: string, eventName?: string): void {
    if (eventName !== undefined) this.registrations.delete(prefix + eventName);
    else
      for (const fullName of this.registrations.keys())
        if (fullName.startsWith(prefix)) this.registrations.delete(fullName);
  }

  /**
   * Whether to call the listener. Removes a `once` listener before its call, so that it runs only once, even if it or
   * an earlier listener emits the event again.
   */
  private shouldCall(fullName: string, registration: Registration): boolean {
    if (!registration.isOnce) return true;
    if (registration.isSpent) return false;
    registration.isSpent = true;
    this.remove(fullName, registration.listener);
    return true;
  }

  private emit(prefix: string, eventName: string, args: unknown[]): boolean | undefined {
    const fullName = prefix + eventName;
    const registrations = this.registrations.get(fullName) ?? [];
    try {
      for (const registration of registrations) {
        if (this.shouldCall(fullName, registration)) callListener(registration.listener, args);
      }
      return registrations.length > 0;
    } catch (error) {
      EventLog.error(`事件触发异常：${eventName}`, error);
      return undefined;
    }
  }

  private async emitAsync(fullName: string, args: unknown[]): Promise<void> {
    const registrations = this.registrations.get(fullName) ?? [];
    await Promise.all(
      registrations.map(async registration => {
        try {
          if (this.shouldCall(fullName, registration)) await callListener(registration.listener, args);
        } catch (error) {
          EventLog.error(`Async event handler error for ${fullName}:`, error);
        }
      }),
    );
  }
}

export const eventManager = GlobalEventManager.getInstance();

export const EVENT_NAMESPACES = {
  LOGGER: 'logger',
  LIFECYCLE: 'global',
  BV_DIALOG: 'bvDialog',
  ROOM_CONTROLLER: 'roomController',
  IPC: 'ipc',
  LCS: 'lcs',
  DOWNLOAD: 'download',
  BATCH_DOWNLOAD: 'batchDownload',
  SIGNAL: 'signal',
  SOCKET: 'socket',
} as const;

/** Events of the logger namespace. */
export const EventName = { MainWindowReady: 'MainWindowReady' } as const;

export const logEvent = eventManager.namespace<{ MainWindowReady: [] }>(EVENT_NAMESPACES.LOGGER);
/** The lifecycle hub emits its events here. Subscribe to the hub instead. */
export const appGlobalEvent = eventManager.namespace<LifecycleEvents>(EVENT_NAMESPACES.LIFECYCLE);
export const bvDialogEvent = eventManager.namespace<{ TopLevelChange: []; Destroy: [] }>(
  EVENT_NAMESPACES.BV_DIALOG,
);
export const roomControllerEvent = eventManager.namespace<{
  setup: [];
  GoClassRoom: [];
  reset: [];
  closeDone: [];
  'render-process-gone': [page: { name: string } & ProcessGoneDetails];
}>(EVENT_NAMESPACES.ROOM_CONTROLLER);
export const IPCEvent = eventManager.namespace<{
  realTimeClient: ArgumentsOf<typeof systemRequests.EV2RealTimeClient>;
}>(EVENT_NAMESPACES.IPC);
export const lcsEvent = eventManager.namespace<{
  LCS_ON_MESSAGE: [signals: ClassSignal[], options: DeliveryOptions];
  /** Signals of the connection that a page has opened for itself. */
  message: [signals: ClassSignal[], options: DeliveryOptions];
}>(EVENT_NAMESPACES.LCS);
export const downloadEvent = eventManager.namespace<{
  OFF_NEED_STOP: [isNeeded: boolean];
  OFF_JOB_RESPONSE: [response: OfflineJobResponse];
}>(EVENT_NAMESPACES.DOWNLOAD);
export const batchDownloadEvent = eventManager.namespace<NoEvents>(EVENT_NAMESPACES.BATCH_DOWNLOAD);
export const signalEvent = eventManager.namespace<{
  SP_ON_MESSAGE: [signals: ClassSignal[], channel: SOCKET_CHANNEL, immediate?: boolean];
}>(EVENT_NAMESPACES.SIGNAL);
export const socketEvent = eventManager.namespace<NoEvents>(EVENT_NAMESPACES.SOCKET);
