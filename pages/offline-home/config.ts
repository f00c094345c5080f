/** The way to the client, the addresses with which lessons are opened, and default avatars. */
import { client, getClientOrStub } from '../kit/dacet-client';
import defaultAvatar from '../kit/pictures/avatar.svg';
import unloggedAvatar from './pictures/stranger-avatar.svg';

/**
 * The value of the first pair with exactly this name; a pair without "=" is ignored. A "+" isn't decoded to a space,
 * unlike in the older pages.
 */
export function getUrlParam(name: string, query = location.search): string | null {
  const pair = query
    .slice(1)
    .split('&')
    .find(parameter => parameter.startsWith(`${name}=`));
  return pair === undefined ? null : decodeURIComponent(pair.slice(name.length + 1));
}

/** The client's own form of this page's address; `location` has another scheme. */
const ORIGIN = `vedozeroz://${location.host}`;
const toPageAddress = (path: string) => `${ORIGIN}${path}?os=stuwin&env=${getUrlParam('env') || 'prod'}`;

export const config = {
  DacetClient: getClientOrStub('DacetClient is missing'),
  /** Undefined in a plain browser. */
  client,
  /** `HOST` and `LIVE_URL` are for code that is added to this page. */
  HOST: `//${location.host}`,
  LIVE_URL: toPageAddress('/elearning/inclass/content'),
  VOD_URL: toPageAddress('/elearning/course/videoplayer'),
  OFFLINE_VOD_URL: toPageAddress('/elearning/course/local_videoplayer'),
  OFFLINE_VOD_URL_TSS: toPageAddress('/elearning/course/local_videoplayer_tss'),
  OFFLINE_MIX_URL: 'file:///common_resource/mix-room-local/room.html',
  /** What kind of room the client is asked for. */
  GO_CLASSROOM_TYPE: { commonLiving: 0, commonPlayback: 1, vuvLiving: 2, vuvPlayBack: 3 },
  AVATAR_DEFAULT: defaultAvatar,
  /** For a page on which nobody is signed in. */
  AVATAR_UNLOGGED: unloggedAvatar,
} as const;

/**
 * The version code in the user agent, for addresses without one: the client doesn't put it into this page's address.
 * Playback pages offer eye protection only from some version on.
 */
const readVersionCode = () => /V_elmora_vc\/(\d+)/.exec(navigator.userAgent)?.[1];

/** 0 if there is none. */
export const VERSION_CODE = Number(getUrlParam('versionCode') ?? readVersionCode() ?? 0);
