import { join } from 'node:path';
import { APP_USER_DATA_PATH } from '../../config';
import type { StoreRecord } from '../../vocabulary/contracts/store';
import { DocumentFile } from './document-file';
import { StoreDocument } from './store-document';

const [OPENING, SEPARATOR, CLOSING] = ['{', ',\n', '}\n'].map(text => Buffer.from(text)) as [
  Buffer,
  Buffer,
  Buffer,
];

/** The persisted store: one JSON document, read when it is first asked for. */
export class LocalData extends StoreDocument {
  private file: DocumentFile | undefined;
  /** The entries as they stand in the file: a write renews only what has changed, however large the rest is. */
  private readonly texts = new Map<string, Buffer>();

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

  /** For what must outlast a kill: settles when it is on the disk, or the disk has refused. */
  async save(): Promise<void> {
    await this.file?.save();
  }

  /** Runs by itself when the process ends; a killed process loses the last moments only. */
  flushSync(): void {
    this.file?.flushSync();
  }

  private open(): void {
    if (this.file) return;
    const file = new DocumentFile(this.path, () => this.text());
    this.load(file.read());
    this.file = file;
    this.onChange(({ key }) => {
      this.texts.delete(key.split('.')[0]!);
      file.markChanged();
    });
    process.once('exit', () => file.flushSync());
  }

  private text(): Buffer[] {
    const entries = Object.entries(super.toJSON()).map(([key, value]) => {
      const text = this.texts.get(key) ?? Buffer.from(`${JSON.stringify(key)}:${JSON.stringify(value)}`);
      this.texts.set(key, text);
      return text;
    });
    return [OPENING, ...entries.flatMap((entry, at) => (at > 0 ? [SEPARATOR, entry] : [entry])), CLOSING];
  }
}

export const localData = new LocalData(join(APP_USER_DATA_PATH, 'config.json'));
