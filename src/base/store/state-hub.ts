import { isObject } from '../tools/type-guards';
import { APP_STATE_DEFAULT_VALUES, type StateValues } from './state-keys';

export * from './state-keys';

/** Known keys have their own type; a subtree key (ending in ".") reads as a record; anything else is unknown. */
type ValueAt<Values, K extends string> = K extends keyof Values
  ? Values[K]
  : K extends `${string}.`
    ? Record<string, unknown>
    : unknown;

export type StateHandler = (newValue: unknown, oldValue: unknown, key: string) => void;
export type StateChanges = Record<string, { newValue: unknown; oldValue: unknown }>;

export interface StateOptions {
  scope?: string;
  initialState?: Readonly<Record<string, unknown>>;
}

const isSubtree = (key: string) => key.endsWith('.');

/** Handlers by key, both in the order of subscription; a key without handlers is dropped. */
class Subscriptions {
  readonly byKey = new Map<string, Set<StateHandler>>();

  add(key: string, handler: StateHandler): void {
    const handlers = this.byKey.get(key);
    if (handlers) handlers.add(handler);
    else this.byKey.set(key, new Set([handler]));
  }

  remove(key: string, handler: StateHandler): void {
    const handlers = this.byKey.get(key);
    handlers?.delete(handler);
    if (handlers?.size === 0) this.byKey.delete(key);
  }

  removeUnder(prefix: string): void {
    for (const key of this.byKey.keys()) if (key.startsWith(prefix)) this.byKey.delete(key);
  }
}

/**
 * In-memory state under dotted text keys. A key that ends in "." names everything below it: it can be read, watched and
 * cleared, never written. Values are held by reference, so don't change a stored record: write a new one.
 */
export class StateManager<Values extends object = Record<never, never>> {
  readonly scope: string;
  private readonly initialState: Readonly<Record<string, unknown>> | undefined;
  private readonly values = new Map<string, unknown>();
  private readonly keySubscriptions = new Subscriptions();
  private readonly subtreeSubscriptions = new Subscriptions();
  private hasStarted = false;

  constructor({ scope = '', initialState }: StateOptions = {}) {
    this.scope = scope;
    this.initialState = initialState;
    for (const [key, value] of Object.entries(initialState ?? {})) this.values.set(key, value);
  }

  getState<K extends string>(key: K): ValueAt<Values, K> {
    const name = String(key);
    return (isSubtree(name) ? this.readSubtree(name) : this.values.get(name)) as ValueAt<Values, K>;
  }

  setState<K extends string>(key: K, value: ValueAt<Values, K>): void {
    const name = String(key);
    if (isSubtree(name)) {
      throw new Error(
        `setState 不支持前缀格式的键 "${name}"。前缀格式仅用于查询操作（getState、hasState、onStateChange）。如需批量设置状态，请使用 setStates() 方法。`,
      );
    }
    this.write(name, value);
  }

  setStates(record: Record<string, unknown>): void {
    const entries = Object.entries(record).flatMap(([key, value]) => expandSubtree(key, value));
    for (const [key, value] of entries) this.write(key, value);
  }

  /** `update` is a function that returns the new value, or a record to merge into the current one. */
  updateState<K extends string>(
    key: K,
    update: ((current: ValueAt<Values, K>) => ValueAt<Values, K>) | Partial<ValueAt<Values, K>>,
  ): void {
    const current = this.getState(key);
    const next = typeof update === 'function' ? update(current) : { ...(current as object), ...update };
    this.setState(key, next as ValueAt<Values, K>);
  }

  onStateChange(key: string, handler: StateHandler): () => void {
    this.subscriptionsOf(key).add(key, handler);
    return () => this.offStateChange(key, handler);
  }

  /** Calls the handler once for all changes of one turn of the event loop, with the latest change of each key. */
  onStatesChange(keys: string[], handler: (changes: StateChanges) => void): () => void {
    let pendingChanges: StateChanges = {};
    const deliver = () => {
      if (Object.keys(pendingChanges).length === 0) return;
      const changes = pendingChanges;
      pendingChanges = {};
      handler(changes);
    };
    const removers = keys.map(key =>
      this.onStateChange(key, (newValue, oldValue) => {
        pendingChanges[key] = { newValue, oldValue };
        setTimeout(deliver, 0);
      }),
    );
    return () => {
      for (const remove of removers) remove();
    };
  }

  offStateChange(key: string, handler: StateHandler): void {
    this.subscriptionsOf(key).remove(key, handler);
  }

  hasState(key: string): boolean {
    const name = String(key);
    if (!isSubtree(name)) return this.values.has(name);
    return this.getStateKeys().some(storedKey => storedKey.startsWith(name));
  }

  getStateKeys(): string[] {
    return [...this.values.keys()];
  }

  getAllStates(): Record<string, unknown> {
    return Object.fromEntries(this.values);
  }

  /** Removes all values and subscriptions, without calling any handler. */
  clear(): void {
    this.values.clear();
    this.keySubscriptions.byKey.clear();
    this.subtreeSubscriptions.byKey.clear();
  }

  clearStates(keys: string[]): void {
    for (const key of keys.map(String)) {
      if (isSubtree(key)) this.clearSubtree(key);
      else {
        this.values.delete(key);
        this.keySubscriptions.byKey.delete(key);
      }
    }
  }

  /**
   * Sets the keys back to their initial values. Keys without an initial value are removed or, with `keepSubscriptions`,
   * left as they are.
   */
  reset(keys?: string[], keepSubscriptions = false): void {
    if (!keepSubscriptions) {
      if (keys) this.clearStates(keys);
      else this.clear();
    }
    const initial = this.initialState ?? {};
    for (const key of keys ?? Object.keys(initial)) {
      if (Object.hasOwn(initial, key)) this.write(key, initial[key]);
    }
  }

  async bootstrap(): Promise<void> {
    this.hasStarted = true;
  }

  async destroy(): Promise<void> {
    this.hasStarted = false;
    this.clear();
  }

  isStarted(): boolean {
    return this.hasStarted;
  }

  private subscriptionsOf(key: string): Subscriptions {
    return isSubtree(key) ? this.subtreeSubscriptions : this.keySubscriptions;
  }

  private readSubtree(prefix: string): Record<string, unknown> {
    return Object.fromEntries([...this.values].filter(([key]) => key.startsWith(prefix)));
  }

  private clearSubtree(prefix: string): void {
    for (const key of this.values.keys()) if (key.startsWith(prefix)) this.values.delete(key);
    this.keySubscriptions.removeUnder(prefix);
    this.subtreeSubscriptions.removeUnder(prefix);
  }

  private write(key: string, value: unknown): void {
    const oldValue = this.values.get(key);
    this.values.set(key, value);
    const handlers = this.keySubscriptions.byKey.get(key);
    if (handlers) notify(handlers, value, oldValue, key, 'state change', key);
    for (const [prefix, handlers] of [...this.subtreeSubscriptions.byKey]) {
      if (key.startsWith(prefix)) notify(handlers, value, oldValue, key, 'prefix state change', prefix);
    }
  }
}

function notify(
  handlers: Set<StateHandler>,
  value: unknown,
  oldValue: unknown,
  key: string,
  kind: string,
  subscribedKey: string,
): void {
  for (const handler of [...handlers]) {
    try {
      handler(value, oldValue, key);
    } catch (error) {
      console.error(`Error in ${kind} listener for key "${subscribedKey}":`, error);
    }
  }
}

function expandSubtree(key: string, value: unknown): [string, unknown][] {
  if (!isSubtree(key)) return [[key, value]];
  if (!isObject(value)) {
    throw new Error(
      `前缀键 "${key}" 的值必须是对象类型，实际类型: ${typeof value}。前缀设置用于批量设置该前缀下的多个状态，值应该是包含子键的对象。`,
    );
  }
  return Object.entries(value).map(([member, memberValue]) => [key + member, memberValue]);
}

let instance: StateManager<StateValues> | undefined;

/** Holds the process's one hub. Only the first request's options count. */
export const StateManagerSingleton = {
  getInstance(options?: StateOptions): StateManager<StateValues> {
    instance ??= new StateManager<StateValues>(options);
    return instance;
  },

  /** The next request makes a new one. */
  resetInstance(): void {
    instance = undefined;
  },
};

/** The main process's state. Pages reach it only through their memory-data calls. */
export const appState = StateManagerSingleton.getInstance({
  scope: 'app',
  initialState: APP_STATE_DEFAULT_VALUES,
});
