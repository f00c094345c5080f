import { closeSync, existsSync, fstatSync, mkdirSync, openSync, renameSync, writeSync } from 'node:fs';
import { dirname } from 'node:path';

const MAX_BYTES = 3 * 1024 * 1024;
const BACKUP_COUNT = 5;
const RETRY_INTERVAL_MS = 1000;

/**
 * A text file that starts anew at 3 MiB and keeps five older ones, "name.1" the latest. Each text is with the system
 * when `write` returns, so a crash right after it loses nothing. If the disk refuses, lines get lost but nothing
 * throws.
 */
export class RollingFile {
  private descriptor: number | undefined;
  private size = 0;
  private retryTime = 0;

  constructor(readonly path: string) {}

  write(text: string): void {
    if (this.descriptor === undefined && !this.open()) return;
    try {
      this.size += writeSync(this.descriptor!, text);
      if (this.size >= MAX_BYTES) this.roll();
    } catch {
      this.pause();
    }
  }

  /** Makes the file; false while the disk refuses. */
  open(): boolean {
    if (performance.now() < this.retryTime) return false;
    try {
      mkdirSync(dirname(this.path), { recursive: true });
      this.descriptor = openSync(this.path, 'a');
      this.size = fstatSync(this.descriptor).size;
      return true;
    } catch {
      this.pause();
      return false;
    }
  }

  private roll(): void {
    this.close();
    // If another program holds a backup, such as a virus scanner, the last log still waits for its place as ".0".
    if (this.has('.0')) this.shiftBackups();
    // The log itself goes first: while another program holds it, the older ones stay, too.
    if (!this.has('.0') && this.move('', '.0')) this.shiftBackups();
    this.open();
    // Also if the old file is still there: an attempt at every further line would slow the client down.
    this.size = 0;
  }

  /** Makes place for ".0". Only the backups before a gap move. */
  private shiftBackups(): void {
    let lastPlace = 1;
    while (lastPlace < BACKUP_COUNT && this.has(`.${lastPlace}`)) lastPlace++;
    for (let backup = lastPlace; backup > 0; backup--) this.move(`.${backup - 1}`, `.${backup}`);
  }

  private has(suffix: string): boolean {
    return existsSync(this.path + suffix);
  }

  /** False if there is no such file, or another program holds it. */
  private move(suffix: string, newSuffix: string): boolean {
    try {
      renameSync(this.path + suffix, this.path + newSuffix);
      return true;
    } catch {
      return false;
    }
  }

  private pause(): void {
    this.close();
    this.retryTime = performance.now() + RETRY_INTERVAL_MS;
  }

  private close(): void {
    if (this.descriptor === undefined) return;
    try {
      closeSync(this.descriptor);
    } catch {
      // Nothing is lost: all text has been handed to the system already.
    }
    this.descriptor = undefined;
  }
}
