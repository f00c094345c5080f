import { EventList } from './event-list';
import { createTimeoutSignal } from './time-limit';

export type PreloadItem = string | { src: string; id?: string; timeout?: number };

interface LoadedFile {
  id: string;
  result: HTMLImageElement | HTMLAudioElement;
  /** The bytes of a sound, the blob of a picture. */
  response: Blob | ArrayBuffer;
  blob: Blob;
  arraybuffer?: ArrayBuffer;
}

const DEFAULT_LIMIT_MS = 10_000;
const KINDS = { picture: /\.(png|jpe?g)$/i, sound: /\.(mp4|mp3|wave)$/i };

/**
 * Fetches pictures and sounds before a page shows them. Emits "FILE_LOADED" or "FILE_ERROR" for each, and
 * "FILE_COMPLETE" at the end.
 */
export class Preload extends EventList {
  private readonly results = new Map<string, LoadedFile>();
  private batch: LoadedFile[] = [];
  private loadingCount = 0;

  loadFile(item: PreloadItem): void {
    this.loadFileList([item]);
  }

  loadFileList(items: readonly PreloadItem[]): void {
    const files = items
      .map(item => (typeof item === 'string' ? { src: item } : item))
      .filter(({ src }) => KINDS.picture.test(pathOf(src)) || KINDS.sound.test(pathOf(src)));
    this.loadingCount += files.length;
    for (const item of files) void this.load(item);
    // Later, because the page may add its listeners after this call.
    if (files.length === 0) void Promise.resolve().then(() => this.completeIfAllLoaded());
  }

  getResult(id: string): LoadedFile | undefined {
    return this.results.get(id);
  }

  destroy(): void {
    this.results.clear();
    this.endBatch();
  }

  /** Removes the listeners, which are for one batch only. */
  private endBatch(): void {
    for (const name of Object.keys(this.eventList)) this.off(name);
    this.batch = [];
  }

  private async load(item: Exclude<PreloadItem, string>): Promise<void> {
    const { src, id = src } = item;
    let event: [name: string, data: object];
    try {
      const loadedFile = await fetchItem(item);
      this.results.set(id, loadedFile);
      this.batch.push(loadedFile);
      event = ['FILE_LOADED', loadedFile];
    } catch (error) {
      event = ['FILE_ERROR', { id, src, error }];
    }
    this.loadingCount--;
    try {
      this.emit(...event);
    } finally {
      this.completeIfAllLoaded();
    }
  }

  private completeIfAllLoaded(): void {
    if (this.loadingCount > 0) return;
    const { batch } = this;
    const listeners = this.eventList.FILE_COMPLETE ?? [];
    // First, because a listener may begin the next batch.
    this.endBatch();
    for (const { handler } of listeners) handler(batch);
  }
}

const pathOf = (src: string) => src.replace(/[?#].*/, '');

async function fetchItem({
  src,
  id = src,
  timeout = DEFAULT_LIMIT_MS,
}: Exclude<PreloadItem, string>): Promise<LoadedFile> {
  const response = await fetch(src, { signal: createTimeoutSignal(timeout) });
  if (response.status !== 200 && response.status !== 304) throw new Error(`${src}: ${response.status}`);
  const blob = await response.blob();
  const isPicture = KINDS.picture.test(pathOf(src));
  const result = isPicture ? new Image() : new Audio();
  const address = URL.createObjectURL(blob);
  // A picture doesn't need the object URL once it has loaded. A sound is read from there as long as it plays.
  for (const eventName of ['load', 'error']) {
    result.addEventListener(eventName, () => URL.revokeObjectURL(address), { once: true });
  }
  result.src = address;
  if (isPicture) return { id, result, response: blob, blob };
  const arraybuffer = await blob.arrayBuffer();
  return { id, result, response: arraybuffer, blob, arraybuffer };
}
