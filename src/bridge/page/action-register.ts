// biome-ignore lint/suspicious/noExplicitAny: every action has its own arguments
export type PageAction = (...args: any[]) => void;

/**
 * Registers functions of a page by the name of an action, so that modules of the page can call each other without an
 * import. A page can hand out `callbackEmitter` as its `h5PluginAction`.
 */
export const ActionRegister = {
  RegisterBody: new Map<string, PageAction[]>(),

  /** Returns a function that undoes the registration. */
  registerAction(action: string, fn: PageAction): () => void {
    console.log('[action方法]:注册', action);
    const { RegisterBody } = ActionRegister;
    const findFunctions = () => RegisterBody.get(action) ?? [];
    RegisterBody.set(action, [...findFunctions(), fn]);
    return () => {
      RegisterBody.set(
        action,
        findFunctions().filter(other => other !== fn),
      );
    };
  },

  callbackEmitter(action: string, ...args: unknown[]): void {
    for (const fn of ActionRegister.RegisterBody.get(action) ?? []) {
      console.log('[action方法]:回调被触发', action);
      fn(...args);
    }
  },
};
