import { type ChildProcess, fork } from 'node:child_process';
import type { BatchEnd, LorqDownloadTask } from './tasks';

/** Runs batches of downloads in a process of their own, which is there only while there is something to do. */
export class DownloadProcess {
  private child: ChildProcess | undefined;

  constructor(private readonly start: () => ChildProcess) {}

  /** One batch at a time. */
  get isBusy(): boolean {
    return this.child !== undefined;
  }

  run(tasks: LorqDownloadTask[]): Promise<BatchEnd> {
    const child = this.start();
    this.child = child;
    const end = new Promise<BatchEnd>(resolve => {
      child.once('message', message => resolve(message as BatchEnd));
      child.once('error', error => resolve({ type: 'error', message: error.message }));
      child.once('exit', code =>
        resolve({ type: 'error', message: `the download process has ended (${code})` }),
      );
    });
    child.send({ type: 'all', params: tasks });
    return end.finally(() => this.child === child && this.stop());
  }

  stop(): void {
    this.child?.kill();
    this.child = undefined;
  }
}

export const forkScript = (script: string): ChildProcess => fork(script, { stdio: 'inherit' });
