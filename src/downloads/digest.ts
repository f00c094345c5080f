/** MD5 digests of files, also of files that are still being written, so that a download is checked while it arrives. */
import { createHash, type Hash } from 'node:crypto';
import { closeSync, openSync, readSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { RemoteTasks } from '../base/tools/remote-tasks';

const PIECE_SIZE = 256 * 1024;

class FileDigest {
  private readonly hash: Hash = createHash('md5');
  private readonly buffer = Buffer.allocUnsafe(PIECE_SIZE);
  private position = 0;
  isDropped = false;

  constructor(private readonly path: string) {}

  /** Reads what has been added to the file since the last call, up to this size. */
  async follow(size: number): Promise<void> {
    const descriptor = openSync(this.path, 'r');
    try {
      while (this.position < size && !this.isDropped) {
        const length = Math.min(PIECE_SIZE, size - this.position);
        const bytesRead = readSync(descriptor, this.buffer, 0, length, this.position);
        if (bytesRead === 0) break;
        this.hash.update(this.buffer.subarray(0, bytesRead));
        this.position += bytesRead;
        await nextTurn();
      }
    } finally {
      closeSync(descriptor);
    }
  }

  end(): string {
    return this.hash.digest('hex');
  }
}

interface DigestStep {
  id: number;
  path: string;
  size: number;
}

const digestsById = new Map<number, FileDigest>();

/** For a thread of its own: digests keep the processor busy. */
export const digestTasks = {
  async follow({ id, path, size }: DigestStep): Promise<void> {
    const digest = digestsById.get(id) ?? new FileDigest(path);
    digestsById.set(id, digest);
    await digest.follow(size);
  },
  async endDigest(step: DigestStep): Promise<string> {
    await digestTasks.follow(step);
    return digestsById.get(step.id)!.end();
  },
  async dropDigest({ id }: { id: number }): Promise<void> {
    const digest = digestsById.get(id);
    if (digest) digest.isDropped = true;
    digestsById.delete(id);
  },
  async digest(path: string): Promise<string> {
    const digest = new FileDigest(path);
    await digest.follow(Number.POSITIVE_INFINITY);
    return digest.end();
  },
};

let lastId = 0;

/** Digest of a file that is being written here. Another thread reads the file and computes the digest meanwhile. */
export class GrowingDigest {
  private readonly id = ++lastId;
  private runningStep: Promise<void> | undefined;

  constructor(
    private readonly path: string,
    private readonly thread: RemoteTasks<typeof digestTasks>,
  ) {}

  /** Called when `size` bytes have been written, so that the digest can include them. */
  followTo(size: number): void {
    const { id, path } = this;
    // A failure can be ignored here: it happens again in `end`, which awaits the answer.
    this.runningStep ??= this.thread
      .run('follow', { id, path, size })
      .catch(() => {})
      .finally(() => {
        this.runningStep = undefined;
      });
  }

  /** The digest of the whole. */
  async end(size: number): Promise<string> {
    await this.runningStep;
    return this.thread.run('endDigest', { id: this.id, path: this.path, size });
  }

  /**
   * Must be the last call. Settles when the thread has closed the file, because until then Windows can't delete or
   * rename the file and its folder.
   */
  async drop(): Promise<void> {
    this.thread.run('dropDigest', { id: this.id }).catch(() => {});
    await this.runningStep;
  }
}
