import {
  copyFileSync,
  mkdirSync,
  rmSync as removeWithoutRetry,
  renameSync as renameWithoutRetry,
} from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import { readTextSync, renameSync, retryWhileHeld } from '../../shell/tools/held-files';
import { type FileContent, writeDurably, writeWholeSync } from './whole-files';

const WRITE_INTERVAL_MS = 50;
/** Longest pause between two writes of a large store to a slow disk: a killed process loses no more than this. */
const MAX_INTERVAL_MS = 2000;
/** The pause after a write, as a multiple of the time that the write took. So writing takes a twentieth of the time. */
const PAUSE_FACTOR = 20;
const RETRY_INTERVAL_MS = 1000;

/**
 * One JSON object in one file that is whole at any moment: it is written beside and renamed into place. Writing goes
 * on in the background, at most once in 50 ms and less often where it takes long; the rename is done in the same step
 * as the check that nothing newer has been written, so an older text never replaces a newer one.
 */
export class DocumentFile {
  private timer: NodeJS.Timeout | undefined;
  private runningWrite: Promise<void> | undefined;
  /** The number of changes until now, and how many of them are on the disk. */
  private changeCount = 0;
  private savedCount = 0;
  private nextWriteTime = 0;

  constructor(
    private readonly path: string,
    private readonly getContent: () => FileContent,
  ) {}

  /**
   * Reads the file's record. If the file is damaged or missing, that of the last start takes its place: of all that the client
   * has stored, the student's list of lessons would be missed most. At the first start the record is empty. A damaged file is
   * kept under another name. Fails when another program has locked the file.
   */
  read(): Record<string, unknown> {
    try {
      const record = readRecord(this.path);
      this.keepForNextStart();
      return record;
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (code === 'EBUSY') throw error;
      if (code !== 'ENOENT') this.setAside(error);
      return this.restoreLastStart();
    }
  }

  markChanged(): void {
    this.changeCount++;
    this.schedule();
  }

  /** For the end of the process: writes all outstanding changes before it returns. */
  flushSync(): void {
    if (this.savedCount === this.changeCount) return;
    try {
      mkdirSync(dirname(this.path), { recursive: true });
      writeWholeSync(this.path, this.getContent(), `${this.path}.last`);
      this.savedCount = this.changeCount;
    } catch (error) {
      console.error(`"${this.path}" could not be written:`, error);
    }
  }

  /** Writes without the usual pause. Settles when all changes until now are on the disk, or the disk has refused. */
  async save(): Promise<void> {
    const currentCount = this.changeCount;
    while (this.runningWrite) await this.runningWrite;
    if (this.savedCount < currentCount) await this.writeNow();
  }

  private schedule(): void {
    if (this.timer || this.runningWrite) return;
    const delay = Math.max(0, this.nextWriteTime - performance.now());
    this.timer = setTimeout(() => void this.writeNow(), delay);
    this.timer.unref();
  }

  private async writeNow(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    // `flushSync` has written everything meanwhile.
    if (this.savedCount === this.changeCount) return;
    this.runningWrite = this.write();
    await this.runningWrite;
    this.runningWrite = undefined;
    if (this.savedCount < this.changeCount) this.schedule();
  }

  private async write(): Promise<void> {
    const writtenCount = this.changeCount;
    const temporaryPath = `${this.path}.new`;
    const start = performance.now();
    let waitMs = 0;
    try {
      // Asynchronous, since a school may keep the folder on a server that is silent.
      await mkdir(dirname(this.path), { recursive: true });
      await writeDurably(temporaryPath, this.getContent());
      // A virus scanner may lock the new file for a moment. The retries are asynchronous, so that pages needn't wait.
      await retryWhileHeld(() => this.putInPlace(temporaryPath, writtenCount));
    } catch (error) {
      console.error(`"${this.path}" could not be written, trying again:`, error);
      waitMs = RETRY_INTERVAL_MS;
    }
    const end = performance.now();
    waitMs ||= Math.min(Math.max((end - start) * PAUSE_FACTOR, WRITE_INTERVAL_MS), MAX_INTERVAL_MS);
    this.nextWriteTime = end + waitMs;
  }

  /** Checks and renames in one synchronous step, because `flushSync` may have written something newer meanwhile. */
  private putInPlace(temporaryPath: string, writtenCount: number): void {
    if (this.savedCount < writtenCount) {
      renameWithoutRetry(temporaryPath, this.path);
      this.savedCount = writtenCount;
    } else {
      removeWithoutRetry(temporaryPath, { force: true });
    }
  }

  private keepForNextStart(): void {
    try {
      copyFileSync(this.path, this.pathOfLastStart);
    } catch (error) {
      console.error(`"${this.path}" could not be copied:`, error);
    }
  }

  private restoreLastStart(): Record<string, unknown> {
    try {
      renameSync(this.pathOfLastStart, this.path);
      const record = readRecord(this.path);
      // A computer that damages the file once may do so again.
      this.keepForNextStart();
      return record;
    } catch {
      return {};
    }
  }

  private get pathOfLastStart(): string {
    return `${this.path}.old`;
  }

  private setAside(error: unknown): void {
    const corruptPath = `${this.path}.corrupt`;
    console.error(`"${this.path}" can't be used and is kept as "${corruptPath}":`, error);
    try {
      renameSync(this.path, corruptPath);
    } catch (renameError) {
      console.error(`"${this.path}" could not be set aside:`, renameError);
    }
  }
}

function readRecord(path: string): Record<string, unknown> {
  const value: unknown = JSON.parse(readTextSync(path));
  if (typeof value === 'object' && value !== null && !Array.isArray(value)) return { ...value };
  throw new Error('not a record');
}
