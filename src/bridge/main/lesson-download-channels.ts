/** Lesson downloads that pages start and stop. Progress and results reach pages from the downloads themselves. */
import { downloadsForPages } from '../../home/downloads-for-pages';
import { serve } from '../../network/serve-channels';
import type { MessageEvent, Messages } from '../../shell/types';
import { prefixed } from '../../vocabulary/contracts/channel';
import { lectureMessages } from '../../vocabulary/contracts/first-generation';
import { LECTURE_DOWNLOAD } from '../../vocabulary/first-generation';
import { tableOf } from '../../vocabulary/table';

export function serveLectureChannels(channels: Pick<Messages, 'on'>): void {
  const handlers = tableOf(
    Object.values(LECTURE_DOWNLOAD),
    method => (event: MessageEvent, request?: { data?: unknown }) =>
      downloadsForPages[method](event, request?.data),
  );
  serve(channels, lectureMessages, prefixed('lecture_', handlers));
}
