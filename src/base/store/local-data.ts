import { join } from 'node:path';
import { APP_USER_DATA_PATH } from '../../config';
import type { StoreRecord } from '../../vocabulary/contracts/store';
import { upcalls } from '../upcalls';
import { DocumentFile } from './document-file';
import { StoreDocument } from './store-document';

const [OPENING, SEPARATOR, CLOSING] = ['{', ',\n', '}\n'].map(text => Buffer.from(text)) as [
  Buffer,
  Buffer,
  Buffer,
];
/** Bytes. Each page waits for its copy of the store before its first script runs: 64 MB would take it seconds. */
const MAX_FILE_BYTES = 16 * 1024 * 1024;

interface Entry {
  readonly key: string;
  /** As it stands in the file. */
  readonly text: Buffer;
}

/** The persisted store: one JSON document, read when it is first asked for. */
export class LocalData extends StoreDocument {
  private file: DocumentFile | undefined;
  /** The text of each entry in the file, kept so that a write only has to convert the entries that have changed. */
  private readonly textByKey = new Map<string, Buffer>();

  constructor(private readonly path: string) {
    super();
  }

  override get(key: string): unknown {
    this.open();
    return super.get(key);
  }

  override apply(change: Parameters<StoreDocument['apply']>[0]): void {
    this.open();
    super.apply(change);
  }

  override toJSON(): StoreRecord {
    this.open();
    return super.toJSON();
  }

  /** For changes that must survive a killed process: settles when they are on the disk, or the disk has refused. */
  async save(): Promise<void> {
    await this.file?.save();
  }

  /** Runs by itself when the process ends; a killed process loses the last moments only. */
  flushSync(): void {
    this.file?.flushSync();
  }

  private open(): void {
    if (this.file) return;
    const file = new DocumentFile(this.path, () => this.buildContent());
    this.load(file.read());
    this.file = file;
    this.onChange(({ key }) => {
      this.textByKey.delete(key.split('.')[0]!);
      file.markChanged();
    });
    process.once('exit', () => file.flushSync());
  }

  private buildContent(): Buffer[] {
    const entries = Object.entries(super.toJSON()).flatMap(([key, value]) => {
      const text = this.textByKey.get(key) ?? this.convertEntry(key, value);
      if (!text) return [];
      this.textByKey.set(key, text);
      return { key, text };
    });
    const texts = this.dropExcess(entries).map(({ text }) => text);
    return [OPENING, ...texts.flatMap((text, index) => (index > 0 ? [SEPARATOR, text] : [text])), CLOSING];
  }

  /** Deletes an entry that no file can hold, such as a BigInt: it would keep all others from being written. */
  private convertEntry(key: string, value: unknown): Buffer | undefined {
    try {
      return Buffer.from(`${JSON.stringify(key)}:${JSON.stringify(value)}`);
    } catch (error) {
      console.error(`the store loses "${key}", which can't be written:`, error);
      setImmediate(() => this.del(key));
      return undefined;
    }
  }

  /**
   * Keeps the file below its limit when a page stores data without end: drops what courseware can write before the
   * client's own entries, of these the largest first, then the newest.
   */
  private dropExcess(entries: Entry[]): Entry[] {
    let size = entries.reduce((sum, { text }) => sum + text.length, 0);
    if (size <= MAX_FILE_BYTES) return entries;
    const droppedEntries = new Set<Entry>();
    // Sizes are compared in whole megabytes.
    const dropPriorityOf = (entry: Entry) =>
      megabytesOf(entry) + (upcalls.isDroppedFirst(entry.key) ? MAX_FILE_BYTES : 0);
    for (const entry of [...entries].reverse().sort((a, b) => dropPriorityOf(b) - dropPriorityOf(a))) {
      if (size <= MAX_FILE_BYTES) break;
      size -= entry.text.length;
      droppedEntries.add(entry);
    }
    const droppedKeys = [...droppedEntries].map(({ key }) => key);
    console.error(`the store is full and loses ${droppedKeys.length} entries, first "${droppedKeys[0]}"`);
    // Deferred, because each deletion schedules another write, and this one is still being put together.
    setImmediate(() => {
      for (const key of droppedKeys) this.del(key);
    });
    return entries.filter(entry => !droppedEntries.has(entry));
  }
}

const megabytesOf = ({ text }: Entry) => Math.floor(text.length / 1024 ** 2);

export const localData = new LocalData(join(APP_USER_DATA_PATH, 'config.json'));
