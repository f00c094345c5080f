/** Courseware that pages have fetched ahead of class. The channels differ, the service behind them is one. */

import { isServicePage, isTrusted, logRefusal } from '../../network/trusted-senders';
import type { Messages } from '../../shell/types';
import { encryptInvokeMethod } from '../../vocabulary/first-generation';
import { neighbours } from './neighbours';
import { waitsForAnswer } from './page-call';

interface PreDownloadRequest {
  lectureConfig: unknown;
  /** The channel on which the page waits. */
  __cbEvent: string;
}

export function servePreDownload(channels: Pick<Messages, 'on'>, version: 'v1' | 'v2'): void {
  const startChannel = `${version}_startPreDownload`;
  const stopChannel = `${version}_stopPreDownload`;
  channels.on(startChannel, (event, { lectureConfig, __cbEvent }: PreDownloadRequest) => {
    if (!isServicePage(event)) return logRefusal(startChannel, event);
    neighbours.preDownload.startPreDownload(lectureConfig, report => event.reply(__cbEvent, report));
  });
  channels.on(stopChannel, event => {
    if (isServicePage(event)) neighbours.preDownload.stopPreDownload();
    else logRefusal(stopChannel, event);
  });
}

/** Starts only for a page that waits for the report. */
export function serveIsolatedPreDownload(channels: Pick<Messages, 'on'>): void {
  const startChannel = encryptInvokeMethod('startPreDownload');
  const stopChannel = encryptInvokeMethod('stopPreDownload');
  channels.on(startChannel, (event, args: unknown[]) => {
    if (!isTrusted(event)) return logRefusal(startChannel, event);
    if (!Array.isArray(args) || !waitsForAnswer(args)) return;
    neighbours.preDownload.startPreDownload(args[0], report => event.reply(startChannel, report));
  });
  channels.on(stopChannel, event => {
    if (isTrusted(event)) neighbours.preDownload.stopPreDownload();
    else logRefusal(stopChannel, event);
  });
}
