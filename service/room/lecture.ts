import { onMounted, onUnmounted } from 'vue';
import type { BeforeDestroyQueue } from '../../pages/room/kernel/before-destroy';
import { ISignalResourceInterceptStatus, type LectureUpdateMessage } from '../../src/vocabulary';
import type { RoomFacts } from '../room-facts';
import type { RoomClient } from './hosts';
import type { ShowNotice } from './notice';

/** What the service has turned on for a course of live lessons, in the form that the client reads. */
const COURSE_CONFIG = {
  has_lesson_status: { type: 1 },
  teacher_streamconf: { type: 0 },
  container_conf: { type: 1 },
  signo_lcs_channel: { type: 1 },
  signo_local_source: { type: 0 },
};
const MEDIA_TICK_MS = 1000;
const RETRY_DELAY_MS = 5000;
const { ING, FAIL } = ISignalResourceInterceptStatus;
/** True if the lost view is an overlay, and thus not courseware. */
const isOverlay = (view: unknown) => /_\d+$|COMMON_UI/.test(String(Object(view).name));
/** The quality log's number for "the student has entered the room". */
const ENTER_ROOM_ACTION = 102;

/**
 * Has the client run the services of the class until the student leaves. `prepare` is called when the services are
 * there, but before the first signal comes.
 */
export function useLecture(
  facts: RoomFacts,
  client: RoomClient | undefined,
  beforeDestroy: BeforeDestroyQueue | undefined,
  showNotice: ShowNotice,
  prepare = (_client: RoomClient) => {},
) {
  const isCoursewareLate = new URLSearchParams(location.search).has('late');
  if (isCoursewareLate) showNotice('课件还在下载，下载好就会出现在黑板上');

  async function start({ CommonData, invokeMethod }: RoomClient): Promise<void> {
    const { lessonId, courseId, liveRoomId, lcsConfig, classmates } = facts;
    CommonData.setUid(classmates[0]!.uid);
    CommonData.setLessonId(lessonId);
    CommonData.setCourseId(courseId);
    CommonData.setLiveRoomId(liveRoomId);
    CommonData.setInitData({ lcsConfig });
    const options = { lessonId, liveRoomId, lcsConfig, courseConfig: COURSE_CONFIG };
    const answer = await invokeMethod.lectureBootstrap(options);
    if (answer.errNo !== 0) throw new Error(String(answer.errMsg));
    prepare(client!);
    await invokeMethod.lectureStart({});
    // Fetches what later questions need while the class is busy with the first ones.
    if (!isCoursewareLate) invokeMethod.startIdleDownload();
    markQuality('initParams', {
      uid: classmates[0]!.uid,
      liveRoomID: liveRoomId,
      pathInfo: `/${courseId}/${lessonId}`,
    });
    markQuality('connect', { action: ENTER_ROOM_ACTION });
  }

  /** Adds an entry to the service's log of how well students are connected. */
  function markQuality(point: string, data: object): void {
    void client?.invokeMethod.markPoint('LCS', { point, data });
  }

  /** Tells the student when courseware doesn't open, and when a question is held back until its package is there. */
  function onUpdate(
    { event, data }: LectureUpdateMessage,
    reply: (message: LectureUpdateMessage) => void,
  ): void {
    if (event === 'CONTAINER_TIMEOUT' && !isOverlay(data)) showNotice('课件没有打开，老师会再试一次');
    if (event !== 'SIGNAL_RESOURCE_INTERCEPT') return;
    const { status, tid, errMsg } = data as { status: number; tid: unknown; errMsg?: string };
    showNotice(status === ING ? '题目正在下载，马上就好…' : (errMsg ?? ''));
    const retry = () => reply({ event: 'RETRY_TID_RESOURCE_INTERCEPT', data: { tid } });
    if (status === FAIL) setTimeout(retry, RETRY_DELAY_MS);
  }

  let mediaTimer: ReturnType<typeof setInterval> | undefined;
  onMounted(() => {
    if (!client) return;
    beforeDestroy?.add({
      name: 'lecture',
      type: 'end',
      // If the lesson only moves to another room, the client keeps what the next room needs.
      fn: isOver => (isOver ? client.invokeMethod.lectureClose({}) : undefined),
    });
    // Tells the client the time of the teacher's video. Signals of the channel NOTE are shown when the video reaches
    // the moment at which they were made.
    mediaTimer = setInterval(
      () => client.signalPlayer.signTimeSync(Date.now(), Date.now(), 0),
      MEDIA_TICK_MS,
    );
    client.invokeMethod.lectureUpdate(onUpdate as never);
    start(client).catch(error => {
      console.error(error);
      showNotice('课堂没有连上，请离开教室再进来一次');
    });
  });
  onUnmounted(() => clearInterval(mediaTimer));
}
