/** The service counts which tips of the learning companion were seen. */
import { type Fields, stats } from '../../../sdk/analytics';
import { AppKernel } from '../../room/kernel/app-kernel';
import { host, room } from './room';

/** Settings of the build; without a collector nothing is sent. */
const { VITE_ANALYTICS_PROJECT, VITE_ANALYTICS_URL, VITE_ANALYTICS_RULES } = import.meta.env;

interface Tracked {
  name: string;
  params?: Fields;
}

export function startTracker(): void {
  if (!VITE_ANALYTICS_URL) return;
  const { os, version, appId, appName, versionCode } = new AppKernel(host).getUserAgent();
  stats.login(room.data.getUid() || '');
  stats.config({
    zpID: VITE_ANALYTICS_PROJECT,
    plat: 'meskEXE',
    logUrl: VITE_ANALYTICS_URL,
    ruleDomain: VITE_ANALYTICS_RULES,
    debug: false,
    env: 'production',
  });
  stats.init();
  const liveRoomExtraInfo = room.data.getLiveRoomExtraInfo();
  void stats.global({
    os,
    version,
    appId,
    appName,
    versionCode,
    pageType: 'mix-room-live',
    liveRoomExtraInfo,
  });
}

/** The kind of event is for readers of the code; the service gets the name. */
export function trackAppView(_action: 'view', { name, params }: Tracked): void {
  console.log('[track] 埋点 name', name);
  if (VITE_ANALYTICS_URL) stats.track(name, params);
}
