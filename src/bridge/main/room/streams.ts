/** What feeds a classroom's page for a while: it asks once, and is told on the same channel whenever there is news. */

import { inBackground } from '../../../base/log/background';
import { messageOf } from '../../../base/tools/failures';
import { ContainerPeroid, preload } from '../../../classroom';
import { classCourseware } from '../../../classroom/courseware/class-courseware';
import { generalGetFile } from '../../../courseware/json-files';
import { within } from '../../../shell/tools/time-limit';
import type { MessageEvent, Unsubscribe } from '../../../shell/types';
import { signalNotices } from '../../../signalling';
import type { roomMessages, StreamRequest } from '../../../vocabulary/contracts/second-generation';
import { v2HybridEventBus } from './event-router';
import type { RoomCall, RoomHandlers } from './room-call';
import { followLock } from './screen-lock';

/**
 * A closing page has so long for its last work: then the student is home, and may be on his way to the next class, which
 * takes these channels over. Milliseconds.
 */
const LAST_WORK_LIMIT = 500;

export const streamHandlers: RoomHandlers<typeof roomMessages> = {
  EV2Courseware2: download('mix'),
  EV2CoursewareAI: download('ai'),
  EV2StartIdleDownload: ({ event, channel }, settings) =>
    classCourseware.runMIXRoomLectureIdleDownload(settings, finished => event.reply(channel, finished)),
  EV2GeneralGetFile: ({ event, channel }, folder) =>
    inBackground(
      channel,
      generalGetFile(folder, files => event.reply(channel, files)),
    ),

  EV2BeforeBwClose: ({ event, channel, window }) =>
    whileThere(
      event,
      window.on('close', closing => {
        event.reply(channel);
        // Answered after all that the page does at once, such as saving how far the student has come.
        closing.waitFor(within(event.page.executeJavaScript('0'), LAST_WORK_LIMIT));
      }),
    ),
  EV2ContainerPeriod: ({ event, channel }) =>
    whileThere(
      event,
      ContainerPeroid.onAction(period => event.reply(channel, period)),
    ),
  EV2Notice: ({ event, channel }) =>
    whileThere(
      event,
      signalNotices.onAction(text => event.reply(channel, text)),
    ),
  EV2SystemLock: ({ event, channel }) =>
    whileThere(
      event,
      followLock(isLocked => event.reply(channel, isLocked)),
    ),

  EV2Emit: ({ room, event }, envelope) => room && v2HybridEventBus(room, event.page, envelope),
};

/** Nobody is told any more once the page has gone or shows another document. */
function whileThere({ page }: MessageEvent, stop: Unsubscribe): void {
  const watches = (['did-navigate', 'destroyed'] as const).map(ending => page.on(ending, end));
  function end(): void {
    stop();
    for (const unwatch of watches) unwatch();
  }
  // What a page that closes as it opens has asked comes after its end.
  if (page.isDestroyed) end();
}

function download(kind: 'mix' | 'ai') {
  return ({ event, channel }: RoomCall, request: StreamRequest) => {
    try {
      preload[kind].actionDownload(message => event.reply(channel, message), request);
    } catch (error) {
      const errMsg = messageOf(error);
      console.error(`run ${channel} error: `, errMsg);
      const parameters = { event: 'downloadError', errNo: -1, errMsg };
      event.reply(channel, { event: 'downloadError', parameters });
    }
  };
}
