/** Lesson downloads that pages start and stop. Progress and results reach the home page from the downloads themselves. */

import { isServicePage, isTrusted, logRefusal } from '../../network/trusted-senders';
import type { Messages } from '../../shell/types';
import { HostHandleChannel } from '../../vocabulary';
import {
  encryptLectureMethod,
  LECTURE_DOWNLOAD,
  type LectureDownloadMethod,
} from '../../vocabulary/first-generation';
import type { DacetClientEmitOnBackend } from './event-bus';
import { neighbours } from './neighbours';

export function serveLectureChannels(channels: Pick<Messages, 'on'>): void {
  for (const method of Object.values(LECTURE_DOWNLOAD)) {
    const channel = encryptLectureMethod(method);
    channels.on(channel, (event, request?: { data?: unknown }) => {
      if (isTrusted(event)) neighbours.lectureDownloads[method](request?.data);
      else logRefusal(channel, event);
    });
  }
}

export function serveLectureBus(bus: DacetClientEmitOnBackend): void {
  const channel = HostHandleChannel.IpcLectureDownloadChannel;
  bus.onMainMessage(channel, (request, event) => {
    if (!isServicePage(event)) return logRefusal(channel, event);
    const { event: method, data } = request as { event: LectureDownloadMethod; data: unknown };
    if (Object.hasOwn(LECTURE_DOWNLOAD, method)) neighbours.lectureDownloads[method](data);
  });
}
