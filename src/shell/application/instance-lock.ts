import { randomUUID } from 'node:crypto';
import {
  constants,
  existsSync,
  linkSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { isRunning, type ProcessIdentity, readOwnIdentity } from './process-identity';

/** A lock that one process at a time has. It is free again when that one has ended, however it ended. */
export interface InstanceLock {
  take(): boolean;
}

export const createLock = (folder: string): InstanceLock =>
  process.platform === 'win32' ? new OpenFileLock(folder) : new NumberedLock(folder);

/** With this flag Windows opens a file exclusively. Node knows it, but doesn't list it among its constants. */
const OPEN_EXCLUSIVELY = 0x10000000;

/** Keeps a file open. Only Windows refuses to open such a file for another process. */
class OpenFileLock implements InstanceLock {
  constructor(private readonly folder: string) {}

  take(): boolean {
    try {
      openSync(join(this.folder, 'lock'), constants.O_RDWR | constants.O_CREAT | OPEN_EXCLUSIVELY);
      return true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EBUSY') return false;
      throw error;
    }
  }
}

/**
 * A file "lock-<number>" names the process that holds the lock; the highest number counts. A process that finds the
 * holder gone creates the next number, which only one process can do. The highest file is never removed, so a number
 * is never used twice. Neither a killed client nor another process with its old process id can block the lock, and
 * two clients can't hold it.
 */
export class NumberedLock implements InstanceLock {
  constructor(
    private readonly folder: string,
    private readonly self: ProcessIdentity = readOwnIdentity(),
  ) {}

  take(): boolean {
    const draftPath = join(this.folder, `draft-${randomUUID()}`);
    try {
      for (;;) {
        const lastNumber = this.lockNumbers().at(-1) ?? 0;
        if (lastNumber > 0 && this.isHeld(lastNumber)) return false;
        // Written only after the check, so that a held lock is noticed on a full disk, too.
        if (!existsSync(draftPath)) writeFileSync(draftPath, JSON.stringify(this.self));
        if (!this.createLockFile(draftPath, lastNumber + 1)) continue;
        const numbers = this.lockNumbers();
        // If this process was slow, others may have used and removed this number before: then a higher one exists.
        if (numbers.at(-1) !== lastNumber + 1) continue;
        for (const number of numbers.slice(0, -1)) rmSync(this.lockPath(number), { force: true });
        return true;
      }
    } finally {
      rmSync(draftPath, { force: true });
    }
  }

  private lockNumbers(): number[] {
    const names = readdirSync(this.folder).filter(name => /^lock-\d+$/.test(name));
    return names.map(name => Number(name.slice('lock-'.length))).sort((a, b) => a - b);
  }

  private lockPath(number: number): string {
    return join(this.folder, `lock-${number}`);
  }

  /** The file appears with its content, so nobody reads a half-written one. */
  private createLockFile(draftPath: string, number: number): boolean {
    try {
      linkSync(draftPath, this.lockPath(number));
      return true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
      throw error;
    }
  }

  private isHeld(number: number): boolean {
    try {
      return isRunning(JSON.parse(readFileSync(this.lockPath(number), 'utf8')));
    } catch {
      return false;
    }
  }
}
