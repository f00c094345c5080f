import { onMounted, onUnmounted, reactive, ref } from 'vue';
import type { ClassSignal, LectureUpdateMessage } from '../../src/vocabulary';
import { SIGNAL } from '../class/lessons';
import { ask } from '../home/service';
import type { RoomFacts, Said } from '../room-facts';
import type { ChatLine } from './ChatBox.vue';
import type { RoomClient } from './hosts';

/** What the service has turned on for a live course, in the form that the client reads. */
const COURSE_CONFIG = {
  has_lesson_status: { type: 1 },
  teacher_streamconf: { type: 0 },
  container_conf: { type: 1 },
  signo_lcs_channel: { type: 1 },
  signo_local_source: { type: 0 },
};
const MEDIA_TICK = 1000;

/** A class that is held just now: what the others do arrives as signals, what this student does goes to the service. */
export function useLiveClass(facts: RoomFacts, client: RoomClient | undefined) {
  const me = facts.classmates[0]!.uid;
  const lines = reactive<ChatLine[]>([]);
  const hearChat = ({ uid, name, text }: Said) => {
    const from = uid === me ? 'me' : uid ? 'classmate' : 'teacher';
    lines.push({ id: lines.length, name, text, from });
  };
  for (const said of facts.said) hearChat(said);
  const stars = reactive<Record<string, number>>(
    Object.fromEntries(facts.classmates.map(({ uid, stars }) => [uid, stars])),
  );
  const isHandUp = ref(false);
  const notice = ref('');

  const hearing: Record<number, (data: never) => void> = {
    [SIGNAL.chat]: hearChat,
    [SIGNAL.praise]: ({ uid, stars: more = 1 }: { uid?: string; stars?: number }) => {
      for (const one of uid ? [uid] : Object.keys(stars)) stars[one] = (stars[one] ?? 0) + more;
    },
    [SIGNAL.handsUp]: ({ on }: { on: boolean }) => {
      if (!on) isHandUp.value = false;
    },
  };

  async function join({ CommonData, invokeMethod, signalManager }: RoomClient): Promise<void> {
    const { lessonId, courseId, liveRoomId, lcsConfig } = facts;
    CommonData.setUid(me);
    CommonData.setLessonId(lessonId);
    CommonData.setCourseId(courseId);
    CommonData.setLiveRoomId(liveRoomId);
    CommonData.setInitData({ lcsConfig });
    const options = { lessonId, liveRoomId, lcsConfig, courseConfig: COURSE_CONFIG };
    const answer = await invokeMethod.lectureBootstrap(options);
    if (answer.errNo !== 0) throw new Error(String(answer.errMsg));
    for (const [number, hear] of Object.entries(hearing)) {
      signalManager.signRegister(Number(number), (signal: ClassSignal) => hear((signal.data ?? {}) as never));
    }
    await invokeMethod.lectureStart({});
  }

  /** The lesson's own news: a question is held back while its package is on its way. */
  function hearLecture(
    { event, data }: LectureUpdateMessage,
    reply: (message: LectureUpdateMessage) => void,
  ): void {
    if (event === 'CONTAINER_TIMEOUT') notice.value = '课件没有打开，老师会再试一次';
    if (event !== 'SIGNAL_RESOURCE_INTERCEPT') return;
    const { status, tid } = data as { status: number; tid: unknown };
    notice.value = status === 1 ? '题目正在下载，马上就好…' : '';
    if (status === 3) reply({ event: 'RETRY_TID_RESOURCE_INTERCEPT', data: { tid } });
  }

  let media: ReturnType<typeof setInterval> | undefined;
  onMounted(() => {
    if (!client) return;
    media = setInterval(() => client.signalPlayer.signTimeSync(Date.now(), Date.now(), 0), MEDIA_TICK);
    client.invokeMethod.lectureUpdate(hearLecture as never);
    join(client).catch(error => {
      notice.value = `课堂没有连上：${error.message}`;
    });
  });
  onUnmounted(() => clearInterval(media));

  /** Everybody hears it, the student himself included, once the service has passed it on. */
  async function tellClass(what: object): Promise<void> {
    try {
      await ask('room/tell', { lessonId: facts.lessonId, ...what });
      notice.value = '';
    } catch (error) {
      notice.value = (error as Error).message;
    }
  }
  const say = (text: string) => tellClass({ text });
  const raiseHand = () => {
    isHandUp.value = !isHandUp.value;
    return tellClass({ hand: isHandUp.value });
  };

  return { lines, stars, isHandUp, notice, say, raiseHand };
}
