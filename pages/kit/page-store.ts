/** A page's reactive state, which other code changes by actions and mutations only. */
import { computed, reactive } from 'vue';

type Payload = unknown;
export interface StoreModule<State extends object = object> {
  state: State;
  /** What each action does to the state. It may also notify other pages. */
  actions: Readonly<Record<string, (state: State, payload: never) => void>>;
  /** What `commit` does, for names where it differs from the action. */
  mutations?: Readonly<Record<string, (state: State, payload: never) => void>>;
}

type Changes = Readonly<Record<string, (state: never, payload: never) => void>>;
/** A module of any state. The store calls each change with the state of its own module, so `never` is safe here. */
interface AnyModule {
  state: object;
  actions?: Changes;
  mutations?: Changes;
  /** Each key of the state has a getter already. */
  getters?: Readonly<Record<string, (state: never) => unknown>>;
}

export class PageStore<State extends object> {
  readonly state: State;
  /** The state of all modules, and their own getters. A module's names begin with its own: "ui/IS_FULL_SCREEN". */
  readonly getters: Readonly<Record<string, unknown>> = reactive({});
  private readonly modules = new Map<string, object>();
  private readonly actions = new Map<string, (payload: Payload) => void>();
  private readonly mutations = new Map<string, (payload: Payload) => void>();
  private readonly registeredNames = new Set<string>();

  constructor(rootModule: StoreModule<State>, modules: Readonly<Record<string, AnyModule>> = {}) {
    this.state = this.install('', rootModule) as State;
    for (const [name, module] of Object.entries(modules)) this.install(`${name}/`, module);
  }

  /** Names of a module's actions begin with the module's own: "ui/SET_IS_FULL_SCREEN". */
  async dispatch(action: string, payload?: Payload): Promise<void> {
    const run = this.actions.get(action);
    if (run) run(payload);
    else console.error('[store]: unknown action', action);
  }

  /** Changes the state and nothing else: no other page is notified. */
  commit(mutation: string, payload?: Payload): void {
    const run = this.mutations.get(mutation);
    if (run) run(payload);
    else console.error('[store]: unknown mutation', mutation);
  }

  getModuleState<ModuleState extends object>(name: string): ModuleState {
    return this.modules.get(`${name}/`) as ModuleState;
  }

  /** Replaces a module of the same name, with a warning. */
  registerModule(path: string | readonly string[], module: AnyModule): void {
    const name = typeof path === 'string' ? path : path.join('.');
    if (this.registeredNames.has(name)) console.warn(`[store]:警告: ${name}已经被注册过`);
    this.registeredNames.add(name);
    this.install(`${typeof path === 'string' ? path : path.join('/')}/`, module);
  }

  private install(prefix: string, { state, actions = {}, mutations, getters }: AnyModule): object {
    const moduleState = reactive(state);
    this.modules.set(prefix, moduleState);
    const addGetter = (key: string, get: () => unknown) =>
      Object.assign(this.getters, { [prefix + key]: computed(get) });
    for (const key of Object.keys(state)) addGetter(key, () => Reflect.get(moduleState, key));
    for (const [key, get] of Object.entries(getters ?? {})) addGetter(key, () => get(moduleState as never));
    const addChanges = (changes: Changes, handlers: typeof this.actions) => {
      for (const [name, change] of Object.entries(changes))
        handlers.set(prefix + name, payload => change(moduleState as never, payload as never));
    };
    addChanges(actions, this.actions);
    addChanges({ ...actions, ...mutations }, this.mutations);
    return moduleState;
  }
}
