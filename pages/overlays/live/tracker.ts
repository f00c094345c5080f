/** The service counts which tips of the learning companion were seen. */
import { type Fields, stats } from '../../../sdk/analytics';
import { AppKernel } from '../../room/kernel/app-kernel';
import { HybridActionName } from '../../room/vocabulary/hybrid-actions';
import { createClassroomRequests } from './classroom-requests';
import { host, room } from './room';

/** Settings of the build; without a collector nothing is sent. */
const { VITE_ANALYTICS_PROJECT, VITE_ANALYTICS_URL, VITE_ANALYTICS_RULES } = import.meta.env;

/** How long records wait for the student's id; then they are sent without it. */
const ANSWER_LIMIT_MS = 1000;
let isStudentUnknown = false;

interface TrackedEvent {
  name: string;
  params?: Fields;
}

export function startTracker(): void {
  if (!VITE_ANALYTICS_URL) return;
  const { os, version, appId, appName, versionCode } = new AppKernel(host).getUserAgent();
  const uid = room.data.getUid();
  stats.login(uid || '');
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
  isStudentUnknown = !uid;
  if (isStudentUnknown) stats.stop();
}

/**
 * Asks the classroom page for the student's id, because the client gives an overlay's view no class data. Called by
 * `UIInject`, not at the start: the client loads this page ahead, when no classroom page would answer yet.
 */
export function requestStudentId(): void {
  if (!isStudentUnknown) return;
  isStudentUnknown = false;
  setTimeout(() => stats.start(), ANSWER_LIMIT_MS);
  createClassroomRequests().request(
    HybridActionName.getBaseMixInfo,
    {},
    (lesson?: { uid?: string | number }) => {
      if (lesson?.uid) stats.login(lesson.uid);
      stats.start();
    },
  );
}

export function trackEvent({ name, params }: TrackedEvent): void {
  console.log('[track] 埋点 name', name);
  if (VITE_ANALYTICS_URL) stats.track(name, params);
}
/** The same function, under the name for events that say that an overlay was seen. */
export const trackAppView = trackEvent;
