/**
 * The main process's end of the event bus of pages without isolation. It takes only events that are addressed to the
 * main process, and passes none on.
 */
import { beforeClassBvManager } from '../../home/views/before-class-view-manager';
import { windowAdapter } from '../../home/window-adapter';
import type { MessageEvent, MessageListener, Messages, Transferable, Unsubscribe } from '../../shell/types';
import { TargetName, TargetType } from '../../vocabulary';
import type { EmitEnvelope } from '../../vocabulary/contracts/first-generation';
import { Events } from '../../vocabulary/emitter';

/**
 * An event can have several listeners. Add them with `serve`, as for channels: its table says which pages may send the event.
 * A listener that is added by `on` alone also hears events of courseware.
 */
class DacetClientEmitOnBackend implements Pick<Messages, 'on'> {
  private readonly listeners = new Events<Record<string, Parameters<MessageListener>>>();

  on(eventName: string, listener: MessageListener): Unsubscribe {
    return this.listeners.on(eventName, listener);
  }

  readonly receive = (event: MessageEvent, { eventName, data, options }: EmitEnvelope): void => {
    const { targetType, targetName } = options;
    if (targetType !== TargetType.MAINPROCESS && targetName !== TargetName.MAINPROCESS) return;
    this.listeners.emit(eventName, event, data as Transferable);
  };

  /**
   * Sends an event to the view over the home page that has the keyboard, or else to the home page. For code that is added
   * to the client.
   */
  send2RenderProcess(eventName: string, data: Transferable, extInfo: Transferable = {}): void {
    const focusedView = beforeClassBvManager.getAllBVs().find(({ page }) => page.isFocused());
    const page = focusedView?.page ?? windowAdapter.beforeClassMainWindow()?.page;
    page?.send(eventName, data, extInfo);
  }
}

export const dacetClientEmitOnBackend = new DacetClientEmitOnBackend();
