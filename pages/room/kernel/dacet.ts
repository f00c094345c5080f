/** `_dacet`: named host methods, with hooks that run before them. */
import type { EV2Client } from '../../../src/bridge/page/room/ev2-client';

type Hook = () => void;
type HostMethod = (args: unknown) => Promise<unknown>;
type MethodName = keyof EV2Client['invokeMethod'];

export class Dacet {
  private readonly hooks = new Map<MethodName, Hook[]>();

  constructor(private readonly host: { invokeMethod: object }) {}

  /** A failure is logged and goes no further. */
  invokeMethod = (name: MethodName, args?: unknown, callback?: (answer: unknown) => void): void => {
    console.log('[dacet]', name, '开始调用');
    for (const hook of this.hooks.get(name) ?? []) hook();
    console.log('[dacet]', name, '调用');
    this.call(name, args).then(callback, error => console.error('[dacet]', name, error));
  };

  /** Returns a function that removes the hook. */
  addInvokeHook = (name: MethodName, hook: Hook, isFirst = false): (() => void) => {
    const existingHooks = this.hooks.get(name) ?? [];
    this.hooks.set(name, isFirst ? [hook, ...existingHooks] : [...existingHooks, hook]);
    return () =>
      this.hooks.set(
        name,
        this.hooks.get(name)!.filter(each => each !== hook),
      );
  };

  private async call(name: MethodName, args: unknown): Promise<unknown> {
    const methods = this.host.invokeMethod as Record<string, HostMethod>;
    return methods[name]!(args);
  }
}
