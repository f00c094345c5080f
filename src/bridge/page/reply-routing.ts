/**
 * Answers reach a page's top frame only. Here every frame registers what it listens to, and the top frame decides
 * from the answer's `fromid` whose listeners get it.
 */
import type { PagePort } from '../../shell/page';
import type { HostWindowPushes } from '../../vocabulary/contracts/first-generation';
import type { DacetClientListenMethod } from '../../vocabulary/first-generation';

export type Listener = (payload: unknown) => void;
type ListenerTable = Map<string, Listener[]>;

/** The globals of a frame that the routing uses. */
export interface FrameScope {
  location: { href: string };
  parent: unknown;
  /** The window's id, which the client writes into its page. */
  ele_winId?: number | undefined;
  shell_frame_key?: string | undefined;
  DacetClient?: { __browserWindowId__?: number | undefined } | undefined;
  _BindToParent?: (frameKey: string, table: ListenerTable, name: string, listener: Listener) => boolean;
  _UnbindFromParent?: (name: string, listener: Listener) => void;
  _SendToChild?: () => void;
}

/** Events whose payload is a plain value or a list. It has no `fromid`, so all listeners get it. */
const EVENTS_WITHOUT_CALLER = new Set<string>([
  'TESTMETHOD',
  'ReApmSwitchMatch',
  'ReGetPCPathConfig',
  'RePCTrySpawn',
  'RePCTryExec',
  'RePCTryExecFile',
  'ReFileReader',
  'ReQuerySharedData',
  'ReCacheSharedData',
  'ReFileDelete',
  'RePathChildren',
  'ReisPC',
  'bwEvent',
] satisfies (DacetClientListenMethod | keyof HostWindowPushes)[]);

export class ReplyRouting {
  private readonly ownListeners: ListenerTable = new Map();
  private readonly childListeners = new Map<string, ListenerTable>();
  private readonly subscribedNames = new Set<string>();

  constructor(
    private readonly scope: FrameScope,
    private readonly port: Pick<PagePort, 'isRootFrame' | 'on'>,
  ) {
    scope.shell_frame_key = scope.location.href;
    scope._SendToChild = () => {};
    scope._BindToParent = (frameKey, table, name, listener) => {
      const parent = this.findParentScope();
      if (parent?._BindToParent) {
        parent._BindToParent(frameKey, table, name, listener);
        return false;
      }
      this.childListeners.set(frameKey, table);
      this.addToThisFrame(name, listener);
      return true;
    };
    scope._UnbindFromParent = (name, listener) => this.remove(name, listener);
  }

  /** Names this frame when it has no window id. */
  get frameKey(): string {
    this.scope.shell_frame_key ??= this.scope.location.href;
    return this.scope.shell_frame_key;
  }

  /** Identifies this frame in a call, so that the answer finds its way back. */
  get callerId(): number | string {
    return this.scope.ele_winId ?? this.scope.DacetClient?.__browserWindowId__ ?? this.frameKey;
  }

  add(name: string, listener: Listener): void {
    const parent = this.findParentScope();
    if (parent?._BindToParent) {
      append(this.ownListeners, name, listener);
      parent._BindToParent(this.frameKey, this.ownListeners, name, listener);
    } else {
      this.addToThisFrame(name, listener);
    }
  }

  remove(name: string, listener: Listener): void {
    const listeners = this.ownListeners.get(name);
    const index = listeners?.indexOf(listener) ?? -1;
    if (index >= 0) listeners?.splice(index, 1);
    this.findParentScope()?._UnbindFromParent?.(name, listener);
  }

  private addToThisFrame(name: string, listener: Listener): void {
    append(this.ownListeners, name, listener);
    if (this.subscribedNames.has(name)) return;
    this.subscribedNames.add(name);
    this.port.on(name, payload => this.deliver(name, payload));
  }

  private deliver(name: string, payload: unknown): void {
    for (const listener of [...(this.findReceivers(name, payload) ?? [])]) {
      try {
        listener(payload);
      } catch (error) {
        // The listener may belong to a frame that has gone. The other listeners still get the answer.
        console.error(name, error);
      }
    }
  }

  private findReceivers(name: string, payload: unknown): Listener[] | undefined {
    if (EVENTS_WITHOUT_CALLER.has(name)) return this.ownListeners.get(name);
    const fromid = (payload as { fromid?: unknown } | null | undefined)?.fromid;
    if (fromid === undefined) return undefined;
    const windowId = this.scope.ele_winId || this.scope.DacetClient?.__browserWindowId__;
    if (fromid === windowId || fromid === this.frameKey) return this.ownListeners.get(name);
    return this.childListeners.get(String(fromid))?.get(name);
  }

  /** The parent frame's globals. Null for the top frame, and for a frame of another site, which can't reach them. */
  private findParentScope(): FrameScope | null {
    if (this.port.isRootFrame) return null;
    const parent = this.scope.parent as FrameScope;
    try {
      return parent._BindToParent ? parent : null;
    } catch {
      return null;
    }
  }
}

function append(table: ListenerTable, name: string, listener: Listener): void {
  const listeners = table.get(name);
  if (listeners) listeners.push(listener);
  else table.set(name, [listener]);
}
