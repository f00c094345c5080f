/** Messages to pages about the downloads that they follow. */
import { BusEvent, IInnerDownloadChannel, ILectureDownloadCodeNo } from '../../vocabulary';

export interface PageNewsDependencies {
  /** Sends a message to the home page, if there is one, and to pages over it that have asked for a download. */
  send(channel: string, message: unknown): void;
  /** Whether the page tries a failed lesson again by itself. */
  shouldRetryFailed(): unknown;
}
type Fields = Record<string, unknown>;

const { SUCCESS } = ILectureDownloadCodeNo;

export class PageNews {
  constructor(private readonly dependencies: PageNewsDependencies) {}

  reportProgress(fields: Fields): void {
    this.send('JSAPI_SUB_PROGRESS_RECALL', { code: SUCCESS, type: 'progress', speed: 1000, ...fields });
  }

  /** Reports that a download has ended. With another code than `SUCCESS` it has failed. */
  reportEnd(fields: Fields): void {
    this.send('JSAPI_SUB_DONE_RECALL', { code: SUCCESS, ...fields, type: 'done' });
  }

  reportStop(id: string): void {
    this.send('JSAPI_SUB_STOP_RECALL', { code: SUCCESS, id });
  }

  private send(subEvent: keyof typeof IInnerDownloadChannel, data: Fields): void {
    this.dependencies.send(BusEvent.IpcLectureDownloadChannel, {
      event: IInnerDownloadChannel.JSAPI_RECALL,
      data: { subEvent: IInnerDownloadChannel[subEvent], data },
      openCdnRetry: this.dependencies.shouldRetryFailed(),
    });
  }
}
