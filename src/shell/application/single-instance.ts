import { randomUUID } from 'node:crypto';
import {
  existsSync,
  type FSWatcher,
  linkSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  watch,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { isRunning, ownIdentity, type ProcessIdentity } from './process-identity';

/**
 * At most one client works on a user-data folder. All steps are synchronous, since the lock is asked before anything
 * else starts, and a second start ends right after it has handed over its arguments.
 *
 * The folder holds a file "lock-<number>" that names the holder. Who finds the highest one's owner gone creates the
 * next number, which only one process can do. The highest file is never removed, so a number is never used twice, and
 * neither a killed client nor a process with its old number can block or double the lock.
 */
export class SingleInstance {
  private held: boolean | undefined;
  private watcher: FSWatcher | null = null;

  constructor(
    private readonly folder: string,
    private readonly self: ProcessIdentity = ownIdentity(),
  ) {}

  /** Whether this process holds the lock, decided when it first asks. A loser's arguments are handed to the holder. */
  acquire(args: readonly string[]): boolean {
    if (this.held !== undefined) return this.held;
    mkdirSync(this.folder, { recursive: true });
    this.held = this.takeLock();
    if (!this.held) this.handOver(args);
    return this.held;
  }

  /** Announces the arguments of later starts. */
  listen(onSecondStart: (args: string[]) => void): void {
    if (!this.held || this.watcher) return;
    // Starts from before this client was there have nobody waiting for them.
    this.takeHandedOver();
    const deliver = () => this.takeHandedOver().forEach(onSecondStart);
    this.watcher = watch(this.folder, { persistent: false }, deliver);
    this.watcher.on('error', error => console.error('second starts are no longer noticed:', error));
  }

  release(): void {
    this.watcher?.close();
    this.watcher = null;
  }

  private takeLock(): boolean {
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

  private handOver(args: readonly string[]): void {
    const name = `${Date.now()}-${randomUUID()}`;
    const draft = join(this.folder, `draft-${name}`);
    try {
      writeFileSync(draft, JSON.stringify(args));
      renameSync(draft, join(this.folder, `start-${name}`));
    } catch (error) {
      console.error('the running client does not hear of this start:', error);
    }
  }

  private takeHandedOver(): string[][] {
    const names = readdirSync(this.folder).filter(name => name.startsWith('start-'));
    return names.sort().flatMap(name => {
      const path = join(this.folder, name);
      try {
        const args: unknown = JSON.parse(readFileSync(path, 'utf8'));
        rmSync(path);
        return Array.isArray(args) ? [args.map(String)] : [];
      } catch {
        return [];
      }
    });
  }
}
