import { PureSignalLog, SignalManagerLog } from '../base/log/logger';
import { isObject } from '../base/tools/type-guards';
import { type ClassSignal, ContainerFlag, SignalManagerIpcEvent, SignLogCode } from '../vocabulary';
import type { SignalWindow } from './signal-window';

/** A page that wants the signals of one number. */
interface Registration {
  containerID: number;
  containerType: string;
}

export type TraceSignal = (signal: ClassSignal, code: number, channel: string) => Promise<void>;

/** Brings signals to the pages of a classroom's window, each to those that have asked for its number. */
export class PureSignalManager {
  private readonly registeredBvIdsMap = new Map<number, Registration[]>();
  private readonly stopListening: () => void;

  constructor(
    private readonly window: SignalWindow,
    private readonly trace: TraceSignal,
  ) {
    this.stopListening = window.onMainMessage((name, data) => this.onMessage(name, data));
  }

  handleSignalsWithFilter(signals: ClassSignal[], channel: string): void {
    const wanted = signals
      .map(signal => ({ ...signal, sig_no: Number(signal.sig_no) }))
      .filter(({ sig_no }) => this.registeredBvIdsMap.has(sig_no));
    for (const signal of wanted) {
      this.trace(signal, SignLogCode.CenterSign, channel).catch(error =>
        SignalManagerLog.error('ro=2 error', error),
      );
    }
    for (const signal of wanted) this.deliver(signal);
  }

  reset(): void {
    this.stopListening();
    this.registeredBvIdsMap.clear();
  }

  private onMessage(name: string, data: unknown): void {
    if (!isObject(data)) return;
    const { cbKey, containerID, containerType } = data;
    const registration = { containerID: Number(containerID), containerType: String(containerType) };
    const number = Number(cbKey);
    const registered = this.registeredBvIdsMap.get(number) ?? [];
    if (name === SignalManagerIpcEvent.REGISTER_EVENT) {
      this.registeredBvIdsMap.set(number, [...registered, registration]);
    } else if (name === SignalManagerIpcEvent.UNREGISTER_EVENT) {
      const place = registered.findIndex(one => isSame(one, registration));
      if (place >= 0) this.registeredBvIdsMap.set(number, registered.toSpliced(place, 1));
    }
  }

  private deliver(signal: ClassSignal & { sig_no: number }): void {
    const registered = this.registeredBvIdsMap.get(signal.sig_no) ?? [];
    // A page that was loaded anew has registered twice; it still gets each signal once.
    const pages = registered.filter(
      (page, place) => registered.findIndex(one => isSame(one, page)) === place,
    );
    PureSignalLog.info(
      'signalCallEvent',
      pages.map(({ containerID }) => containerID),
      signal,
    );
    for (const { containerID: targetId, containerType: targetType } of pages) {
      const call = { cbKey: signal.sig_no, data: signal };
      const target = { targetId, targetType };
      if (targetType === ContainerFlag.BW) {
        this.window.send2BWRenderProcess(SignalManagerIpcEvent.CALL_EVENT, call, target);
      } else {
        this.window.send2RenderProcess(SignalManagerIpcEvent.CALL_EVENT, call, target);
      }
    }
  }
}

const isSame = (a: Registration, b: Registration) =>
  a.containerID === b.containerID && a.containerType === b.containerType;
