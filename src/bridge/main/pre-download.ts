/** Lets pages start and stop downloads of courseware ahead of class. All channels lead to the same service. */
import { type ComingLesson, comingLessons } from '../../courseware/coming-lessons';
import { serve } from '../../network/serve-channels';
import type { MessageEvent, Messages } from '../../shell/types';
import { prefixed } from '../../vocabulary/contracts/channel';
import {
  isolatedCall,
  type PreDownloadRequest,
  preDownloadMessages,
} from '../../vocabulary/contracts/first-generation';
import { encryptInvokeMethod } from '../../vocabulary/first-generation';
import { waitsForAnswer } from './page-call';

export function servePreDownload(channels: Pick<Messages, 'on'>, version: 'v1' | 'v2'): void {
  const handlers = {
    startPreDownload: (event: MessageEvent, { lectureConfig, __cbEvent }: PreDownloadRequest) =>
      comingLessons.startPreDownload(lectureConfig as ComingLesson[], report =>
        event.reply(__cbEvent, report),
      ),
    stopPreDownload: () => comingLessons.stop(),
  };
  serve(channels, prefixed(`${version}_`, preDownloadMessages), prefixed(`${version}_`, handlers));
}

/** Starts only for a page that waits for the report. */
export function serveIsolatedPreDownload(channels: Pick<Messages, 'on'>): void {
  const startChannel = encryptInvokeMethod('startPreDownload');
  serve(
    channels,
    { invoke_startPreDownload: isolatedCall, invoke_stopPreDownload: isolatedCall },
    {
      invoke_startPreDownload: (event, args) => {
        if (!Array.isArray(args) || !waitsForAnswer(args)) return;
        comingLessons.startPreDownload(args[0] as ComingLesson[], report =>
          event.reply(startChannel, report),
        );
      },
      invoke_stopPreDownload: () => comingLessons.stopPreDownload(),
    },
  );
}
