/** Subscriptions of a classroom's page. It asks once, and gets messages on the same channel whenever there is news. */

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
 * How long a closing page has to save its data. After that the student is at home and may enter the next class, which
 * takes over these channels.
 */
const SAVE_LIMIT_MS = 500;

export const streamHandlers: RoomHandlers<typeof roomMessages> = {
  EV2Courseware2: createDownloadHandler('mix'),
  EV2CoursewareAI: createDownloadHandler('ai'),
  EV2StartIdleDownload: ({ event, channel }, settings) =>
    classCourseware.runMIXRoomLectureIdleDownload(settings, packages => event.reply(channel, packages)),
  EV2GeneralGetFile: ({ event, channel }, folder) =>
    inBackground(
      channel,
      generalGetFile(folder, files => event.reply(channel, files)),
    ),

  EV2BeforeBwClose: ({ event, channel, room }) =>
    room &&
    stopWhenPageLeaves(
      event,
      room.closeEvents.on('close', closing => {
        event.reply(channel);
        // The page answers when its own listeners have run, and have saved how far the student is.
        closing.waitFor(within(event.page.executeJavaScript('0'), SAVE_LIMIT_MS));
      }),
    ),
  EV2ContainerPeriod: ({ event, channel }) =>
    stopWhenPageLeaves(
      event,
      ContainerPeroid.onAction(period => event.reply(channel, period)),
    ),
  EV2Notice: ({ event, channel }) =>
    stopWhenPageLeaves(
      event,
      signalNotices.onAction(text => event.reply(channel, text)),
    ),
  EV2SystemLock: ({ event, channel }) =>
    stopWhenPageLeaves(
      event,
      followLock(isLocked => event.reply(channel, isLocked)),
    ),

  EV2Emit: ({ room, event }, envelope) => room && v2HybridEventBus(room, event.page, envelope),
};

/** Stops telling the page when it has gone or shows another document. */
function stopWhenPageLeaves({ page }: MessageEvent, stop: Unsubscribe): void {
  const unsubscribes = (['did-navigate', 'destroyed'] as const).map(eventName => page.on(eventName, end));
  function end(): void {
    stop();
    for (const unsubscribe of unsubscribes) unsubscribe();
  }
  // The request of a page that is closed while it opens may arrive after the page has gone.
  if (page.isDestroyed) end();
}

function createDownloadHandler(kind: 'mix' | 'ai') {
  return ({ event, channel }: RoomCall, request: StreamRequest) => {
    try {
      preload[kind].serveDownloadRequest(message => event.reply(channel, message), request);
    } catch (error) {
      const errMsg = messageOf(error);
      console.error(`run ${channel} error: `, errMsg);
      const parameters = { event: 'downloadError', errNo: -1, errMsg };
      event.reply(channel, { event: 'downloadError', parameters });
    }
  };
}
