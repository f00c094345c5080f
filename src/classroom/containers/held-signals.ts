import { type ClassSignal, ContainerSignalType } from '../../vocabulary';

interface Held {
  container: string;
  signal: ClassSignal;
  isOvertaken: boolean;
}

const { Normal, Update, Bootstrap } = ContainerSignalType;

/**
 * Signals that wait for the package of their question. While one waits the lesson goes on: a question that the teacher
 * has closed or replaced meanwhile must not open when its package has come at last.
 */
export class HeldSignals {
  private readonly waiting = new Set<Held>();
  /** Their packages didn't come; the room's page may have that tried again. */
  private readonly refused = new Map<string, Held>();

  /** Whether the signal may still go on after its wait. */
  async hold(
    container: string,
    type: ContainerSignalType,
    signal: ClassSignal,
    wait: () => Promise<boolean>,
  ): Promise<boolean> {
    const tid = signal.data?.tid;
    // Without a package an update only adds to the question that is there.
    if (type !== Normal && (type !== Update || tid !== undefined)) this.overtake(container);
    if (tid === undefined || (type !== Bootstrap && type !== Update)) return wait();
    const held = { container, signal, isOvertaken: false };
    this.waiting.add(held);
    const hasCome = await wait().finally(() => this.waiting.delete(held));
    if (!hasCome && !held.isOvertaken) this.refused.set(String(tid), held);
    return hasCome && !held.isOvertaken;
  }

  /** The signal that is still due now that its package has come after all. */
  takeRefused(tid: unknown): ClassSignal | undefined {
    const held = this.refused.get(String(tid));
    this.refused.delete(String(tid));
    return held?.signal;
  }

  overtake(container: string): void {
    for (const held of this.waiting) if (held.container === container) held.isOvertaken = true;
    for (const [tid, held] of this.refused) if (held.container === container) this.refused.delete(tid);
  }
}
