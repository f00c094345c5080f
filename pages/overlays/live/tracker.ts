/** The service counts which tips of the learning companion were seen. */
import { Analytics, type Fields } from '../../../sdk/analytics';
import { AppKernel } from '../../room/kernel/app-kernel';
import { host, room } from './room';

/** Settings of the build; without a collector nothing is sent. */
const { VITE_ANALYTICS_PROJECT, VITE_ANALYTICS_URL } = import.meta.env;

interface Tracked {
  name: string;
  params?: Fields;
}
let analytics: Analytics | undefined;

export function startTracker(): void {
  const { os, version, appId, appName, versionCode } = new AppKernel(host).getUserAgent();
  const started = new Analytics();
  started.login(room.data.getUid() || '');
  started.config({
    zpID: VITE_ANALYTICS_PROJECT ?? '',
    plat: 'meskEXE',
    logUrl: VITE_ANALYTICS_URL,
    debug: false,
    env: 'production',
  });
  started.init();
  const liveRoomExtraInfo = room.data.getLiveRoomExtraInfo();
  started.global({ os, version, appId, appName, versionCode, pageType: 'mix-room-live', liveRoomExtraInfo });
  analytics = started;
}

/** The kind of event is for readers of the code; the service gets the name. */
export function trackAppView(_action: 'view', { name, params = {} }: Tracked): void {
  console.log('[track] 埋点 name', name);
  try {
    analytics?.track(name, params);
  } catch (error) {
    console.error('[track] has error', error);
  }
}
