import { join } from 'node:path';
import { APP_USER_DATA_PATH } from '../config';
import { DocumentFile } from './document-file';
import { StoreDocument, type StoreRecord } from './store-document';

/** The persisted store: one JSON document, read when it is first asked for. */
export class LocalData extends StoreDocument {
  private file: DocumentFile | undefined;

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

  /** Runs by itself when the process ends; a killed process loses the last moments only. */
  flushSync(): void {
    this.file?.flushSync();
  }

  private open(): void {
    if (this.file) return;
    const file = new DocumentFile(this.path, () => JSON.stringify(super.toJSON()));
    this.file = file;
    this.load(file.read());
    this.onChange(() => file.markChanged());
    process.once('exit', () => file.flushSync());
  }
}

export const localData = new LocalData(join(APP_USER_DATA_PATH, 'config.json'));
