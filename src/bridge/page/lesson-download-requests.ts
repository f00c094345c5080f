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
import { createUniqueMoment } from './unique-moment';

export type DownloadRecord = Record<string, unknown> & { code?: number; id?: unknown; _nid?: unknown };
export type DownloadReply = (record: DownloadRecord) => unknown;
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
  /** The client has reported progress: the lesson no longer waits in the queue. */
  hasBegun: boolean;
}

export class LessonDownloadRequests {
  private readonly startedDownloads = new Map<string, StartedDownload>();
  private readonly replies = new Map<string, DownloadReply>();
  /** Pauses that the client hasn't confirmed yet. */
  private readonly unconfirmedPauses = new Set<string>();
  private isListening = false;

  constructor(
    private readonly transport: DownloadTransport,
    private readonly options: DownloadOptions,
  ) {}

  /** `reply` hears every progress and result of the download. */
  start(params: DownloadParams, reply?: DownloadReply): void {
    this.startedDownloads.set(String(params.id), { params, restartCount: 0, hasBegun: false });
    // An earlier pause may not be confirmed yet. Its callback is called below, because a confirmation that comes later
    // says nothing about this start.
    const onPaused = this.replies.get(`stop_${params.id}`);
    this.replies.delete(`stop_${params.id}`);
    this.registerReply(`download_${params.id}`, reply);
    this.transport.send('startDownload', { ...params });
    if (this.unconfirmedPauses.delete(String(params.id)))
      onPaused?.({ code: ILectureDownloadCodeNo.SUCCESS, id: params.id });
  }

  stop(id: unknown, reply?: DownloadReply): void {
    // The client doesn't confirm the pause of a lesson that still waits in the queue.
    if (this.startedDownloads.get(String(id))?.hasBegun !== false) this.unconfirmedPauses.add(String(id));
    this.startedDownloads.delete(String(id));
    this.registerReply(`stop_${id}`, reply);
    this.transport.send('stopDownload', { id });
  }

  downloadNotes(params: Record<string, unknown>, reply?: DownloadReply): void {
    const nid = String(createUniqueMoment());
    this.registerReply(`normal_${nid}`, reply);
    this.transport.send('downloadNotes', { _nid: nid, ...params });
  }

  listen(): void {
    if (this.isListening) return;
    this.isListening = true;
    this.transport.listen(push => {
      this.receive(push).catch(error => console.error('download response error', error));
    });
  }

  private registerReply(key: string, reply: DownloadReply | undefined): void {
    if (reply) this.replies.set(key, reply);
    this.listen();
  }

  private async receive({ event, data, openCdnRetry }: DownloadPush): Promise<void> {
    if (event !== IInnerDownloadChannel.JSAPI_RECALL) return;
    const { subEvent, data: record } = data;
    const key = record.id || record._nid;
    if (subEvent === IInnerDownloadChannel.JSAPI_SUB_PROGRESS_RECALL) this.handleProgress(record.id);
    // A lesson may also end before it is paused.
    else this.unconfirmedPauses.delete(String(key));
    const reply =
      subEvent === IInnerDownloadChannel.JSAPI_SUB_STOP_RECALL
        ? this.replies.get(`stop_${key}`)
        : (this.replies.get(`download_${key}`) ?? this.replies.get(`normal_${key}`));
    if (!reply) return;
    if (!this.options.keepsRequestId) delete record._nid;
    const mayRetry = openCdnRetry ?? this.options.retriesByDefault;
    if (record.code === ILectureDownloadCodeNo.Failed && mayRetry && this.restart(record.id)) return;
    await reply(record);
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
    this.transport.send('stopDownload', { id });
    setTimeout(() => {
      if (this.startedDownloads.get(String(id)) === download)
        this.transport.send('startDownload', { ...download.params });
    }, delayMs);
    return true;
  }
}
