import type { ChildProcess } from 'node:child_process';
import type { StartedPrograms } from '../types';

/** Programs that the client has started. Nothing else on the machine is ever ended by it. */
export class ChildProcesses implements StartedPrograms {
  private readonly running = new Set<ChildProcess>();

  track<T extends ChildProcess>(child: T): T {
    this.running.add(child);
    const forget = () => this.running.delete(child);
    child.once('exit', forget);
    child.once('error', forget);
    return child;
  }

  get pids(): number[] {
    return [...this.running].flatMap(child => child.pid ?? []);
  }

  endAll(keptPids: readonly number[] = []): void {
    for (const child of this.running) {
      if (child.pid !== undefined && !keptPids.includes(child.pid)) child.kill();
    }
  }
}
