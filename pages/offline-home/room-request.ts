/** What the client is asked for when a lesson is to be played: each kind of lesson has a room of its own. */
import { isSmallGroup, type PlaybackDownloadItem } from '../downloads/lessons';
import { config, VERSION_CODE } from './config';
import { LobbyStore } from './lobby-store';
import { GetRedirectUrl, type RoutingMap } from './redirect-url';

const { DacetClient, GO_CLASSROOM_TYPE } = config;

export function createRoomRequest(lesson: PlaybackDownloadItem, isOnline: boolean): [string, number?] {
  if (isSmallGroup(lesson)) {
    const { uid, id, bizLine } = lesson;
    return [JSON.stringify({ offline: true, url: config.OFFLINE_MIX_URL, uid, id, bizLine })];
  }
  const isVuv = lesson.isVuvCourse === 1;
  const { routingMap } = DacetClient as { routingMap?: RoutingMap };
  const address = GetRedirectUrl(createPlayerAddress(lesson, isOnline), routingMap);
  return [address, isVuv ? GO_CLASSROOM_TYPE.vuvPlayBack : GO_CLASSROOM_TYPE.commonPlayback];
}

function createPlayerAddress(lesson: PlaybackDownloadItem, isOnline: boolean): string {
  const { path, lessonId, title, lessonTitle, courseId, isThree, isVuvCourse, vuvPlaybackUrl } = lesson;
  const offlineAddress = isThree ? config.OFFLINE_VOD_URL_TSS : config.OFFLINE_VOD_URL;
  const onlineAddress = isVuvCourse === 1 && vuvPlaybackUrl ? String(vuvPlaybackUrl) : config.VOD_URL;
  return [
    isOnline ? onlineAddress : offlineAddress,
    objectToParams({ lessonVideo: path, lessonId, lessonName: title ?? lessonTitle, courseId }),
    `&versionCode=${VERSION_CODE}`,
    isOnline ? '' : `&isThree=${isThree ?? 0}`,
    `&uid=${LobbyStore.state.uid}`,
  ].join('');
}

const objectToParams = (values: Record<string, unknown>): string =>
  Object.entries(values)
    .map(([name, value]) => `&${name}=${encodeURIComponent(String(value ?? ''))}`)
    .join('');
