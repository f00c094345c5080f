import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { systemProgram } from '../desktop/programs';
import type { ProcessMetric } from '../types';

type PowerShell = ChildProcessByStdio<Writable, Readable, null>;
export type Memory = Pick<ProcessMetric, 'workingSet' | 'peakWorkingSet' | 'privateBytes'>;

const END = 'end';

/**
 * Reads the memory use of processes from one PowerShell, which is kept open: a weak computer takes longer to start
 * one than to answer hundreds of questions. It ends with the client, whose pipe it reads.
 */
export class WindowsMemory {
  private shell: PowerShell | undefined;
  private lines: string[] = [];
  /** Answers come in the order of the questions. */
  private askers: ((lines: string[]) => void)[] = [];

  /** The memory of each process. Those that have gone are left out, and all when there is no PowerShell. */
  async read(pids: readonly number[]): Promise<Map<number, Memory>> {
    const rows = (await this.ask(pids)).map(line => line.split(' ').map(Number));
    const kilobytes = (bytes = 0) => Math.round(bytes / 1024);
    return new Map(
      rows.map(([pid = 0, set, peak, own]) => [
        pid,
        { workingSet: kilobytes(set), peakWorkingSet: kilobytes(peak), privateBytes: kilobytes(own) },
      ]),
    );
  }

  private ask(pids: readonly number[]): Promise<string[]> {
    this.shell ??= this.start();
    const { stdin } = this.shell;
    return new Promise(resolve => {
      this.askers.push(resolve);
      stdin.write(
        `Get-Process -Id ${pids.join(',')} -ErrorAction SilentlyContinue | ForEach-Object { ` +
          `"$($_.Id) $($_.WorkingSet64) $($_.PeakWorkingSet64) $($_.PrivateMemorySize64)" }; '${END}'\n`,
      );
    });
  }

  private start(): PowerShell {
    const shell = spawn(systemProgram('powershell'), ['-NoProfile', '-NoLogo', '-Command', '-'], {
      windowsHide: true,
      stdio: ['pipe', 'pipe', 'ignore'],
    });
    createInterface({ input: shell.stdout }).on('line', line => this.hear(line));
    // Writing to a PowerShell that has gone fails here. Its end is handled below.
    shell.stdin.on('error', () => {});
    shell.once('error', () => this.gone());
    shell.once('exit', () => this.gone());
    return shell;
  }

  private hear(line: string): void {
    if (line === END) this.askers.shift()?.(this.lines.splice(0));
    else this.lines.push(line);
  }

  /** PowerShell has gone: the next question starts another. */
  private gone(): void {
    this.shell = undefined;
    this.lines = [];
    for (const answer of this.askers.splice(0)) answer([]);
  }
}
