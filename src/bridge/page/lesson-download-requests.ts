/**
 * Lesson downloads from a page, for isolated pages and those without isolation. The two differ in how requests travel
 * (`DownloadTransport`) and in some details (`DownloadOptions`).
 */

import {
  IInnerDownloadChannel,
  ILectureDownloadCodeNo,
  LectureDownloadType,
} from '../../vocabulary/downloaded-lessons';
import type { LectureDownloadMethod } from '../../vocabulary/first-generation';
import { createUniqueTimestamp } from './unique-timestamp';

export type DownloadRecord = Record<string, unknown> & { code?: number; id?: unknown; _nid?: unknown };
export type DownloadCallback = (record: DownloadRecord) => unknown;
type DownloadParams = Record<string, unknown> & { id?: unknown };

/** What the main process tells about downloads. */
interface DownloadPush {
  event: string;
  data: { subEvent: string; data: DownloadRecord };
  /** Whether a failed download starts again, possibly from another server. */
  openCdnRetry?: unknown;
}

export interface DownloadTransport {
  send(event: LectureDownloadMethod, data: Record<string, unknown>): void;
  listen(listener: (push: DownloadPush) => void): void;
}

export interface DownloadOptions {
  /** Whether a failed download starts again if the push doesn't say. */
  retriesByDefault: boolean;
  keepsRequestId: boolean;
}

/**
 * The wait before each restart of a failed download. The page is told only if the last restart fails as well. A home
 * network may need half a minute to come back.
 */
const RESTART_DELAYS_MS = [0, 1000, 5000, 20_000];

interface StartedDownload {
  params: DownloadParams;
  restartCount: number;
  /** The client has reported progress since the last start: the lesson no longer waits in the queue. */
  hasBegun: boolean;
}

export class LessonDownloadRequests {
  private readonly startedDownloads = new Map<string, StartedDownload>();
  private readonly callbacks = new Map<string, DownloadCallback>();
  /** Pauses that the client hasn't confirmed yet. */
  private readonly unconfirmedPauses = new Set<string>();
  private isListening = false;

  constructor(
    private readonly transport: DownloadTransport,
    private readonly options: DownloadOptions,
  ) {}

  /** `onReply` hears every progress and result of the download. */
  start(params: DownloadParams, onReply?: DownloadCallback): void {
    this.startedDownloads.set(String(params.id), { params, restartCount: 0, hasBegun: false });
    this.registerCallback(`download_${params.id}`, onReply);
    this.transport.send('startDownload', { ...params });
    // An earlier pause may not be confirmed yet, and a confirmation that comes later says nothing about this start.
    this.confirmPause(params.id);
    this.unconfirmedPauses.delete(String(params.id));
  }

  stop(id: unknown, onReply?: DownloadCallback): void {
    const download = this.startedDownloads.get(String(id));
    this.startedDownloads.delete(String(id));
    this.registerCallback(`stop_${id}`, onReply);
    this.transport.send('stopDownload', { id });
    // The client doesn't confirm the pause of a lesson that waits in the queue. If the lesson waits there after a failure,
    // the page takes it for one that is being downloaded, and gets its confirmation from here.
    const isWaiting = download?.hasBegun === false;
    const hasFailed = isWaiting && download.restartCount > 0;
    if (!isWaiting || hasFailed) this.unconfirmedPauses.add(String(id));
    if (hasFailed) setTimeout(() => this.confirmPause(id));
  }

  /** Tells the page that its pause is done, if the client hasn't done so. */
  private confirmPause(id: unknown): void {
    const onPaused = this.callbacks.get(`stop_${id}`);
    this.callbacks.delete(`stop_${id}`);
    if (this.unconfirmedPauses.has(String(id))) onPaused?.({ code: ILectureDownloadCodeNo.SUCCESS, id });
  }

  downloadNotes(params: Record<string, unknown>, onReply?: DownloadCallback): void {
    const nid = String(createUniqueTimestamp());
    this.registerCallback(`normal_${nid}`, onReply);
    this.transport.send('downloadNotes', { _nid: nid, ...params });
  }

  listen(): void {
    if (this.isListening) return;
    this.isListening = true;
    this.transport.listen(push => {
      this.receive(push).catch(error => console.error('download response error', error));
    });
  }

  private registerCallback(key: string, onReply: DownloadCallback | undefined): void {
    if (onReply) this.callbacks.set(key, onReply);
    this.listen();
  }

  private async receive({ event, data, openCdnRetry }: DownloadPush): Promise<void> {
    if (event !== IInnerDownloadChannel.JSAPI_RECALL) return;
    const { subEvent, data: record } = data;
    const key = record.id || record._nid;
    if (subEvent === IInnerDownloadChannel.JSAPI_SUB_PROGRESS_RECALL) {
      // The last report can come after the pause. The page would show a running download again.
      if (this.unconfirmedPauses.has(String(key))) return;
      this.handleProgress(record.id);
    }
    // A lesson may also end before it is paused.
    else this.unconfirmedPauses.delete(String(key));
    const onReply =
      subEvent === IInnerDownloadChannel.JSAPI_SUB_STOP_RECALL
        ? this.callbacks.get(`stop_${key}`)
        : (this.callbacks.get(`download_${key}`) ?? this.callbacks.get(`normal_${key}`));
    if (!onReply) return;
    if (!this.options.keepsRequestId) delete record._nid;
    const mayRetry = openCdnRetry ?? this.options.retriesByDefault;
    if (record.code === ILectureDownloadCodeNo.Failed && mayRetry && this.restart(record.id)) return;
    await onReply(record);
  }

  /**
   * Counts the restarts from zero again after progress, because a long lesson may break off many times on a poor line
   * and still arrive. Not for a single file, which begins from its start each time.
   */
  private handleProgress(id: unknown): void {
    const download = this.startedDownloads.get(String(id));
    if (!download) return;
    download.hasBegun = true;
    if (download.params.type !== LectureDownloadType.NORMAL) download.restartCount = 0;
  }

  /** Restarts a failed download. False when no restarts are left: the server may be down, and the page must know. */
  private restart(id: unknown): boolean {
    const download = this.startedDownloads.get(String(id));
    const delayMs = download && RESTART_DELAYS_MS[download.restartCount];
    if (!download || delayMs === undefined) return false;
    download.restartCount += 1;
    download.hasBegun = false;
    this.transport.send('stopDownload', { id });
    setTimeout(() => {
      if (this.startedDownloads.get(String(id)) === download)
        this.transport.send('startDownload', { ...download.params });
    }, delayMs);
    return true;
  }
}
