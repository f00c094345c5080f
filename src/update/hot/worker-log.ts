import { appendFileSync } from 'node:fs';
import type { LogEntry } from './resources';

/** What the worker and the helper do, for the client's own log and for a file beside the client. */
export class WorkerLog {
  readonly entries: LogEntry[] = [];

  constructor(private readonly path?: string) {}

  readonly info = (text: string) => this.write({ text, type: 'info' });
  readonly error = (text: string) => this.write({ text, type: 'error' });

  private write(entry: LogEntry): void {
    console[entry.type](entry.text);
    this.entries.push(entry);
    if (!this.path) return;
    try {
      appendFileSync(this.path, `${new Date().toLocaleTimeString('en-GB')} ${entry.text}\n`);
    } catch {
      // Ignored: when nothing can be written there, the update fails and reports that.
    }
  }
}
