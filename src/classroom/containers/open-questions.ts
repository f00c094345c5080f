import { type ClassSignal, ContainerSignalType } from '../../vocabulary';

/** A page that dies sooner than this after its last return would die for ever (ms). */
const MIN_LIFE = 10_000;

const { Update, Reset, Bootstrap, Close } = ContainerSignalType;

/** Remembers by which signals each container has come to what it shows, so that a page that dies can be brought back. */
export class OpenQuestions {
  private readonly signals = new Map<string, { type: ContainerSignalType; signal: ClassSignal }[]>();
  private readonly returns = new Map<string, number>();

  note(container: string, type: ContainerSignalType, signal: ClassSignal): void {
    const before = this.signals.get(container) ?? [];
    if (type === Close || type === Reset) this.forget(container);
    else if (type === Bootstrap) this.signals.set(container, [{ type, signal }]);
    else {
      // What was told about a question ends with it.
      const kept = type === Update ? before.filter(one => one.type === Bootstrap) : before;
      this.signals.set(container, [...kept, { type, signal }]);
    }
  }

  forget(container: string): void {
    this.signals.delete(container);
  }

  /** The signals that bring a lost container back; none when it showed nothing or dies again and again. */
  take(container: string, now = Date.now()): ClassSignal[] {
    const lost = this.signals.get(container) ?? [];
    this.forget(container);
    const isHopeless = now - (this.returns.get(container) ?? 0) < MIN_LIFE;
    this.returns.set(container, now);
    return isHopeless ? [] : lost.map(({ signal }) => signal);
  }
}
