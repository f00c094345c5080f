import { mkdirSync, rmSync as removeAtOnce, renameSync as renameAtOnce } from 'node:fs';
import { dirname } from 'node:path';
import { patiently, readTextSync, renameSync } from '../../shell/tools/held-files';
import { type FileContent, writeDurably, writeWholeSync } from './whole-files';

const WRITE_INTERVAL = 50;
/** A large store on a slow disk is written less often, but no killed process loses more than this. */
const LONGEST_INTERVAL = 2000;
/** Writing may take one twentieth of the time. */
const PAUSE_PER_WRITE = 20;
const RETRY_INTERVAL = 1000;

/**
 * One JSON object in one file that is whole at any moment: it is written beside and renamed into place. Writing goes
 * on in the background, at most once in 50 ms and less often where it takes long; the rename is done in the same step
 * as the check that nothing newer has been written, so an older text never replaces a newer one.
 */
export class DocumentFile {
  private timer: NodeJS.Timeout | undefined;
  private writing: Promise<void> | undefined;
  /** Counts changes and the change that is on disk. */
  private changed = 0;
  private saved = 0;
  private nextWrite = 0;

  constructor(
    private readonly path: string,
    private readonly content: () => FileContent,
  ) {}

  /**
   * The file's record; an empty one when there is no file or it is damaged, which then stays beside. Fails for a file
   * that another program holds.
   */
  read(): Record<string, unknown> {
    try {
      const value: unknown = JSON.parse(readTextSync(this.path));
      if (typeof value === 'object' && value !== null && !Array.isArray(value)) return { ...value };
      throw new Error('not a record');
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (code === 'EBUSY') throw error;
      if (code !== 'ENOENT') this.setAside(error);
      return {};
    }
  }

  markChanged(): void {
    this.changed++;
    this.schedule();
  }

  /** For the end of the process: what is not on disk yet is, when this returns. */
  flushSync(): void {
    if (this.saved === this.changed) return;
    try {
      mkdirSync(dirname(this.path), { recursive: true });
      writeWholeSync(this.path, this.content(), `${this.path}.last`);
      this.saved = this.changed;
    } catch (error) {
      console.error(`"${this.path}" could not be written:`, error);
    }
  }

  /** Without the usual pause. Settles when what has been changed until now is on the disk, or the disk has refused. */
  async save(): Promise<void> {
    const wanted = this.changed;
    while (this.writing) await this.writing;
    if (this.saved < wanted) await this.writeNow();
  }

  private schedule(): void {
    if (this.timer || this.writing) return;
    const delay = Math.max(0, this.nextWrite - performance.now());
    this.timer = setTimeout(() => void this.writeNow(), delay);
    this.timer.unref();
  }

  private async writeNow(): Promise<void> {
    clearTimeout(this.timer);
    this.timer = undefined;
    // A flush has been faster.
    if (this.saved === this.changed) return;
    this.writing = this.write();
    await this.writing;
    this.writing = undefined;
    if (this.saved < this.changed) this.schedule();
  }

  private async write(): Promise<void> {
    const version = this.changed;
    const beside = `${this.path}.new`;
    const start = performance.now();
    let wait = 0;
    try {
      mkdirSync(dirname(this.path), { recursive: true });
      await writeDurably(beside, this.content());
      // Virus scanners look at every new file first, and pages must not wait for them.
      await patiently(() => this.putInPlace(beside, version));
    } catch (error) {
      console.error(`"${this.path}" could not be written, trying again:`, error);
      wait = RETRY_INTERVAL;
    }
    const end = performance.now();
    wait ||= Math.min(Math.max((end - start) * PAUSE_PER_WRITE, WRITE_INTERVAL), LONGEST_INTERVAL);
    this.nextWrite = end + wait;
  }

  /** In one step: a flush may have written something newer meanwhile. */
  private putInPlace(beside: string, version: number): void {
    if (this.saved < version) {
      renameAtOnce(beside, this.path);
      this.saved = version;
    } else {
      removeAtOnce(beside, { force: true });
    }
  }

  private setAside(error: unknown): void {
    const beside = `${this.path}.corrupt`;
    console.error(`"${this.path}" can't be used and is kept as "${beside}":`, error);
    try {
      renameSync(this.path, beside);
    } catch (renameError) {
      console.error(`"${this.path}" could not be set aside:`, renameError);
    }
  }
}
