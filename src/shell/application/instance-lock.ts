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
import { isRunning, ownIdentity, type ProcessIdentity } from './process-identity';

/** A lock that one process at a time has. It is free again when that one has ended, however it ended. */
export interface InstanceLock {
  take(): boolean;
}

export const lockIn = (folder: string): InstanceLock =>
  process.platform === 'win32' ? new HeldFile(folder) : new NumberedLock(folder);

/** With this flag Windows opens a file for nobody else. Node knows it, but doesn't list it among its constants. */
const FOR_NOBODY_ELSE = 0x10000000;

/** A file that is kept open, which only Windows refuses to others. */
class HeldFile implements InstanceLock {
  constructor(private readonly folder: string) {}

  take(): boolean {
    try {
      openSync(join(this.folder, 'lock'), constants.O_RDWR | constants.O_CREAT | FOR_NOBODY_ELSE);
      return true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EBUSY') return false;
      throw error;
    }
  }
}

/**
 * The folder holds a file "lock-<number>" that names the holder. Who finds the highest one's owner gone creates the
 * next number, which only one process can do. The highest file is never removed, so a number is never used twice, and
 * neither a killed client nor a process with its old number can block or double the lock.
 */
export class NumberedLock implements InstanceLock {
  constructor(
    private readonly folder: string,
    private readonly self: ProcessIdentity = ownIdentity(),
  ) {}

  take(): boolean {
    const draft = join(this.folder, `draft-${randomUUID()}`);
    try {
      for (;;) {
        const last = this.lockNumbers().at(-1) ?? 0;
        if (last > 0 && this.isHeld(last)) return false;
        // Only now, so that a full disk makes no second client.
        if (!existsSync(draft)) writeFileSync(draft, JSON.stringify(this.self));
        if (!this.create(draft, last + 1)) continue;
        const numbers = this.lockNumbers();
        // A slow starter may have filled a number that was already given up: then a higher one exists.
        if (numbers.at(-1) !== last + 1) continue;
        for (const number of numbers.slice(0, -1)) rmSync(this.lockFile(number), { force: true });
        return true;
      }
    } finally {
      rmSync(draft, { force: true });
    }
  }

  private lockNumbers(): number[] {
    const names = readdirSync(this.folder).filter(name => /^lock-\d+$/.test(name));
    return names.map(name => Number(name.slice('lock-'.length))).sort((a, b) => a - b);
  }

  private lockFile(number: number): string {
    return join(this.folder, `lock-${number}`);
  }

  /** The file appears with its content, so nobody reads a half-written one. */
  private create(draft: string, number: number): boolean {
    try {
      linkSync(draft, this.lockFile(number));
      return true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code === 'EEXIST') return false;
      throw error;
    }
  }

  private isHeld(number: number): boolean {
    try {
      return isRunning(JSON.parse(readFileSync(this.lockFile(number), 'utf8')));
    } catch {
      return false;
    }
  }
}
