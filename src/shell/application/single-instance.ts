import { randomUUID } from 'node:crypto';
import {
  existsSync,
  type FSWatcher,
  mkdirSync,
  readdirSync,
  readFileSync,
  watch,
  writeFileSync,
} from 'node:fs';
import { join } from 'node:path';
import { letOtherProgramsComeToFront, tryOrWarn } from '../desktop/windows/native';
import { renameSync, rmSync } from '../tools/held-files';
import { createLock, type InstanceLock } from './instance-lock';

/** How long a running client takes at most to notice a second start. */
const HAND_OVER_LIMIT_MS = 5000;
const CHECK_INTERVAL_MS = 20;

/**
 * At most one client works on a user-data folder. All steps are synchronous, since the lock is taken before anything
 * else starts, and a second start ends as soon as the first client has taken over its arguments.
 */
export class SingleInstance {
  private hasLock: boolean | undefined;
  private watcher: FSWatcher | null = null;
  /** The file with this start's arguments, until the holder takes it. */
  private argumentsPath = '';

  constructor(
    private readonly folder: string,
    private readonly lock: InstanceLock = createLock(folder),
  ) {}

  /**
   * Whether this process holds the lock, decided at the first call. If it doesn't, its arguments are handed to the
   * holder.
   */
  acquire(args: readonly string[]): boolean {
    if (this.hasLock !== undefined) return this.hasLock;
    mkdirSync(this.folder, { recursive: true });
    this.hasLock = this.lock.take();
    if (!this.hasLock) this.handOver(args);
    return this.hasLock;
  }

  /**
   * Waits until the holder has taken this start's arguments. A client in its last moments no longer takes them. When it
   * has ended, this process gets the lock, and the method returns true.
   */
  takeOver(): boolean {
    const sleepCell = new Int32Array(new SharedArrayBuffer(4));
    const deadline = performance.now() + HAND_OVER_LIMIT_MS;
    while (!this.hasLock && existsSync(this.argumentsPath) && performance.now() < deadline) {
      this.hasLock = this.lock.take();
      if (this.hasLock) rmSync(this.argumentsPath, { force: true });
      else Atomics.wait(sleepCell, 0, 0, CHECK_INTERVAL_MS);
    }
    return this.hasLock ?? false;
  }

  /** Announces the arguments of later starts. */
  listen(onSecondStart: (args: string[]) => void): void {
    if (!this.hasLock || this.watcher) return;
    // Drops what was handed over before this client began. A start that still waits for an answer ends then: the client
    // is opening anyway.
    this.takeArguments();
    const announce = () => this.takeArguments().forEach(onSecondStart);
    this.watcher = watch(this.folder, { persistent: false }, announce);
    this.watcher.on('error', error => console.error('second starts are no longer noticed:', error));
  }

  stopListening(): void {
    this.watcher?.close();
    this.watcher = null;
  }

  private handOver(args: readonly string[]): void {
    // Otherwise the running client's window would only flash in the task bar.
    if (process.platform === 'win32') tryOrWarn(letOtherProgramsComeToFront);
    const name = `${Date.now()}-${randomUUID()}`;
    const draftPath = join(this.folder, `draft-${name}`);
    try {
      writeFileSync(draftPath, JSON.stringify(args));
      const path = join(this.folder, `start-${name}`);
      renameSync(draftPath, path);
      this.argumentsPath = path;
    } catch (error) {
      console.error('the running client does not hear of this start:', error);
    }
  }

  private takeArguments(): string[][] {
    const names = namesIn(this.folder).filter(name => name.startsWith('start-'));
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

/** The folder may be deleted while the client runs. */
function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder);
  } catch {
    return [];
  }
}
