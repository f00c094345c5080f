import { ContainerMethodLog } from '../../base/log/logger';
import { messageOf } from '../../base/tools/failures';
import type { Unsubscribe } from '../../shell/types';
import { ContainerPeriod, ContainerSignalTypCode } from '../../vocabulary';
import type { ContainerPeriodInfo } from '../../vocabulary/contracts/second-generation';

type PeriodListener = (period: ContainerPeriodInfo) => void;

/** Tells pages before and after a container handles a signal, so that they can make room for it. */
export class ContainerMethod {
  private readonly listeners = new Set<PeriodListener>();

  onAction(listener: PeriodListener): Unsubscribe {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  beforeSignal = (name: string, action: number) => this.notify('beforeSignal', name, action);
  afterSignal = (name: string, action: number) => this.notify('afterSignal', name, action);

  private notify(step: 'beforeSignal' | 'afterSignal', name: string, wantAction: number): void {
    if (!name || !ContainerSignalTypCode.includes(wantAction)) {
      ContainerMethodLog.error(`Error in ${step}: Invalid parameters`);
      return;
    }
    for (const listener of this.listeners) {
      try {
        listener({ name, wantAction, status: ContainerPeriod[step], extInfo: {} });
      } catch (error) {
        ContainerMethodLog.error(`Error in setPeriod: ${messageOf(error)}`);
      }
    }
  }
}

export const ContainerPeroid = new ContainerMethod();
