/** A press on "play": the client opens the lesson in the room that it belongs to. */
import { isSmallGroup, type PlaybackDownloadItem } from '../downloads/lessons';
import { setLocalItem } from '../downloads/stored-lists';
import { Toast } from '../kit/page-toast';
import { config, VERSION_CODE } from './config';
import { LobbyStore } from './lobby-store';
import { checkOnline } from './online-check';
import { GetRedirectUrl, type RoutingMap } from './redirect-url';

const { DacetClient, GO_CLASSROOM_TYPE } = config;

/** The client lets nobody into a room sooner after the last time (ms), and doesn't say so. */
const PAUSE = 5000;
let openedAt = Number.NEGATIVE_INFINITY;

export async function launch(lesson: PlaybackDownloadItem): Promise<void> {
  // It lies over the page: a second press would open nothing.
  const toast = Toast({ msg: '正在打开', icon: 'loading', duration: PAUSE });
  const isOnline = await checkOnline();
  await new Promise(resolve => setTimeout(resolve, openedAt + PAUSE - performance.now()));
  openedAt = performance.now();
  toast.remove();
  setLocalItem('current_playback_cache', lesson);
  DacetClient.invokeMethod('GoClassRoom', ...requestFor(lesson, isOnline));
}

export function requestFor(lesson: PlaybackDownloadItem, isOnline: boolean): [string, number?] {
  if (isSmallGroup(lesson)) {
    const { uid, id, bizLine } = lesson;
    return [JSON.stringify({ offline: true, url: config.OFFLINE_MIX_URL, uid, id, bizLine })];
  }
  const isVuv = lesson.isVuvCourse === 1;
  const { routingMap } = DacetClient as { routingMap?: RoutingMap };
  const address = GetRedirectUrl(playerAddress(lesson, isOnline), routingMap);
  return [address, isVuv ? GO_CLASSROOM_TYPE.vuvPlayBack : GO_CLASSROOM_TYPE.commonPlayback];
}

function playerAddress(lesson: PlaybackDownloadItem, isOnline: boolean): string {
  const { path, lessonId, title, courseId, isThree, isVuvCourse, vuvPlaybackUrl } = lesson;
  const offline = isThree ? config.OFFLINE_VOD_URL_TSS : config.OFFLINE_VOD_URL;
  const online = isVuvCourse === 1 && vuvPlaybackUrl ? String(vuvPlaybackUrl) : config.VOD_URL;
  return [
    isOnline ? online : offline,
    objectToParams({ lessonVideo: path, lessonId, lessonName: title, courseId }),
    `&versionCode=${VERSION_CODE}`,
    isOnline ? '' : `&isThree=${isThree ?? 0}`,
    `&uid=${LobbyStore.state.uid}`,
  ].join('');
}

const objectToParams = (values: Record<string, unknown>): string =>
  Object.entries(values)
    .map(([name, value]) => `&${name}=${encodeURIComponent(String(value ?? ''))}`)
    .join('');
