import { ContainerSignalType } from '../../vocabulary';

interface Held {
  container: string;
  isOvertaken: boolean;
}

const { Normal, Update, Bootstrap } = ContainerSignalType;

/**
 * Signals that wait for the package of their question. While one waits the lesson goes on: a question that the teacher
 * has closed or replaced meanwhile must not open when its package has come at last.
 */
export class HeldSignals {
  private readonly held = new Set<Held>();

  /** Whether the signal may still go on after its wait. */
  async hold(
    container: string,
    type: ContainerSignalType,
    needsPackage: boolean,
    wait: () => Promise<boolean>,
  ): Promise<boolean> {
    // Without a package an update only adds to the question that is there.
    if (type !== Normal && (type !== Update || needsPackage)) this.overtake(container);
    if (!needsPackage || (type !== Bootstrap && type !== Update)) return wait();
    const signal = { container, isOvertaken: false };
    this.held.add(signal);
    try {
      return (await wait()) && !signal.isOvertaken;
    } finally {
      this.held.delete(signal);
    }
  }

  private overtake(container: string): void {
    for (const signal of this.held) if (signal.container === container) signal.isOvertaken = true;
  }
}
