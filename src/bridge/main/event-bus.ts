import { inBackground } from '../../base/log/background';
import type { MessageEvent, Messages } from '../../shell/types';
import { TargetName, TargetType } from '../../vocabulary';
import { DacetClientInvokeMethod, type EmitEnvelope } from '../../vocabulary/first-generation';

type EmitListener = (data: unknown, event: MessageEvent) => void | Promise<void>;

/** The main process's end of the event bus of pages without isolation; nobody else has listeners on it. */
export class DacetClientEmitOnBackend {
  private readonly listeners = new Map<string, EmitListener>();

  constructor(channels: Pick<Messages, 'on'>) {
    channels.on(DacetClientInvokeMethod.Emit, (event, { eventName, data, options }: EmitEnvelope) => {
      const { targetType, targetName } = options;
      if (targetType !== TargetType.MAINPROCESS && targetName !== TargetName.MAINPROCESS) return;
      const listener = this.listeners.get(eventName);
      if (listener)
        inBackground(
          eventName,
          Promise.resolve(data).then(value => listener(value, event)),
        );
    });
  }

  onMainMessage(eventName: string, listener: EmitListener): void {
    this.listeners.set(eventName, listener);
  }
}
