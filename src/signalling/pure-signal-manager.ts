import { PureSignalLog, SignalManagerLog } from '../base/log/logger';
import { isObject } from '../base/tools/type-guards';
import { type ClassSignal, ContainerFlag, SignalManagerIpcEvent, SignLogCode } from '../vocabulary';
import type { SignalSource, SignalWindow, ViewTarget } from './signal-window';

/** A page that wants the signals of one number, and how often it has registered. It has to unregister as many times. */
interface Registration {
  target: ViewTarget;
  count: number;
}

export type TraceSignal = (signal: ClassSignal, code: number, channel: string) => Promise<void>;

/** Brings signals to the pages of a classroom's window, each to those that have asked for its number. */
export class PureSignalManager {
  private readonly registeredBvIdsMap = new Map<number, Map<string, Registration>>();
  private readonly stopListening: () => void;

  constructor(
    private readonly window: SignalWindow,
    private readonly trace: TraceSignal,
  ) {
    this.stopListening = window.onMainMessage((name, data, source) => this.onMessage(name, data, source));
  }

  handleSignalsWithFilter(signals: ClassSignal[], channel: string): void {
    const registeredSignals = signals
      .map(signal => ({ ...signal, sig_no: Number(signal.sig_no) }))
      .filter(({ sig_no }) => this.registeredBvIdsMap.has(sig_no));
    for (const signal of registeredSignals) this.deliver(signal);
    for (const signal of registeredSignals) {
      this.trace(signal, SignLogCode.CenterSign, channel).catch(error =>
        SignalManagerLog.error('ro=2 error', error),
      );
    }
  }

  reset(): void {
    this.stopListening();
    this.registeredBvIdsMap.clear();
  }

  /** Registers and unregisters pages. The page is always the sender: it can't register another one. */
  private onMessage(name: string, data: unknown, { sourceID, sourceContainer }: SignalSource): void {
    if (!isObject(data)) return;
    const sender = { targetId: sourceID, targetType: sourceContainer };
    if (name === SignalManagerIpcEvent.REGISTER_EVENT) this.changeRegistration(Number(data.cbKey), sender, 1);
    if (name === SignalManagerIpcEvent.UNREGISTER_EVENT)
      this.changeRegistration(Number(data.cbKey), sender, -1);
  }

  private changeRegistration(sigNo: number, sender: ViewTarget, change: 1 | -1): void {
    const key = `${sender.targetType} ${sender.targetId}`;
    const registrations = this.registeredBvIdsMap.get(sigNo) ?? new Map<string, Registration>();
    const count = (registrations.get(key)?.count ?? 0) + change;
    if (count > 0) registrations.set(key, { target: sender, count });
    else registrations.delete(key);
    this.registeredBvIdsMap.set(sigNo, registrations);
  }

  /** A page that was loaded anew has registered twice; it still gets each signal once. */
  private deliver(signal: ClassSignal & { sig_no: number }): void {
    const targets = [...(this.registeredBvIdsMap.get(signal.sig_no)?.values() ?? [])].map(
      ({ target }) => target,
    );
    const ids = targets.map(({ targetId }) => targetId);
    PureSignalLog.info('signalCallEvent', ids, signal);
    const call = { cbKey: signal.sig_no, data: signal };
    for (const target of targets) {
      if (target.targetType === ContainerFlag.BW) {
        this.window.send2BWRenderProcess(SignalManagerIpcEvent.CALL_EVENT, call, target);
      } else {
        this.window.send2RenderProcess(SignalManagerIpcEvent.CALL_EVENT, call, target);
      }
    }
  }
}
