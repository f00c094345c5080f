/** Courseware pages as containers see them, without a browser. */
import type { HostWindowAdaptor } from '../../src/containers/container-config';
import type { Hooks } from '../../src/vocabulary';
import { FakePage, sendFromPage } from './fake-shell';

/** A window whose containers' pages acknowledge their hooks as `onHook` says. */
export class PlayedHost implements HostWindowAdaptor {
  readonly views = new Map<string, FakePage>();
  readonly pages: FakePage[] = [];
  /** What a page has been told: hooks and signals, in order. */
  readonly received: string[] = [];
  readonly scripts: string[] = [];
  onHook: (page: FakePage, hook: Hooks) => void = finishHook;

  async load({ name }: { name: string }) {
    const page = new FakePage('view', {});
    page.url = `file:///lessons/${name}/index.html`;
    this.views.set(name, page);
    this.pages.push(page);
    page.answer = script => this.hear(page, script);
    // A quick page reports before `load` has returned it.
    this.onHook(page, 'LOAD');
    return { page, remove: () => void this.destroyBrowserView(name) };
  }
  checkAlive(name: string): boolean {
    return this.views.has(name);
  }
  async destroyBrowserView(name: string): Promise<void> {
    const page = this.views.get(name);
    this.views.delete(name);
    page?.end();
  }
  private hear(page: FakePage, script: string): void {
    this.scripts.push(script);
    const hook = /triggerHook\('(\w+)'/.exec(script)?.[1] as Hooks | undefined;
    this.received.push(hook ?? script.replace(/^void /, ''));
    if (hook) this.onHook(page, hook);
  }
}

export const finishHook = (page: FakePage, hookName: Hooks) =>
  sendFromPage(page, 'hookFinished', { hookName });
/** Answers every hook but these. */
export const finishHooksExcept =
  (...silent: Hooks[]) =>
  (page: FakePage, hook: Hooks) => {
    if (!silent.includes(hook)) finishHook(page, hook);
  };
