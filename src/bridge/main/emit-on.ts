/**
 * The main process's end of the event bus of pages without isolation. It takes only events that are addressed to the
 * main process, and passes none on.
 */
import type { MessageEvent, MessageListener, Messages, Unsubscribe } from '../../shell/types';
import { TargetName, TargetType } from '../../vocabulary';
import type { EmitEnvelope } from '../../vocabulary/contracts/first-generation';

/** Events are served like channels, by a table that says who may send them. */
export class DacetClientEmitOnBackend implements Pick<Messages, 'on'> {
  private readonly listeners = new Map<string, MessageListener>();

  on(eventName: string, listener: MessageListener): Unsubscribe {
    this.listeners.set(eventName, listener);
    return () => this.listeners.delete(eventName);
  }

  readonly receive = (event: MessageEvent, { eventName, data, options }: EmitEnvelope): void => {
    const { targetType, targetName } = options;
    if (targetType !== TargetType.MAINPROCESS && targetName !== TargetName.MAINPROCESS) return;
    this.listeners.get(eventName)?.(event, data);
  };
}
