import { reactive, ref } from 'vue';
import { type ClassSignal, PC_STAGE_ENUM } from '../../src/vocabulary';
import { SIGNAL } from '../class/lessons';
import { request } from '../home/service';
import type { ChatMessage, RoomFacts } from '../room-facts';
import type { ChatLine } from './ChatBox.vue';
import type { RoomClient } from './hosts';
import { changeRoom } from './leaving';
import { useLecture } from './lecture';
import type { useLiveOverlays } from './live-overlays';
import type { useLiveTeacher } from './live-teacher';
import type { ShowNotice } from './notice';

/** A class that is held just now: what the others do arrives as signals, what this student does goes to the service. */
export function useLiveClass(
  facts: RoomFacts,
  client: RoomClient | undefined,
  overlays: Pick<ReturnType<typeof useLiveOverlays>, 'open' | 'showResult' | 'beforeDestroy'>,
  teacher: Pick<ReturnType<typeof useLiveTeacher>, 'setOnAir'>,
  showNotice: ShowNotice,
) {
  const myUid = facts.classmates[0]!.uid;
  const chatLines = reactive<ChatLine[]>([]);
  const stars = reactive<Record<string, number>>(
    Object.fromEntries(facts.classmates.map(({ uid, stars }) => [uid, stars])),
  );
  const isHandUp = ref(false);

  const shownMessageIds = new Set<unknown>();
  const addChatLine = ({ id, uid, name, text }: ChatMessage) => {
    // A student who enters late gets the earlier messages with the lesson's facts, and may get them again as signals.
    if (shownMessageIds.has(id)) return;
    shownMessageIds.add(id);
    const from = uid === myUid ? 'me' : uid ? 'classmate' : 'teacher';
    chatLines.push({ id: chatLines.length, name, text, from });
  };
  for (const message of facts.chat) addChatLine(message);

  const signalHandlers: Record<number, (data: never) => void> = {
    [SIGNAL.chat]: addChatLine,
    [SIGNAL.praise]: ({ uid, stars: newStars = 1 }: { uid?: string; stars?: number }) => {
      for (const id of uid ? [uid] : Object.keys(stars)) stars[id] = (stars[id] ?? 0) + newStars;
    },
    [SIGNAL.handsUp]: ({ on }: { on: boolean }) => {
      if (!on) isHandUp.value = false;
    },
    [SIGNAL.overlay]: overlays.open,
    [SIGNAL.result]: overlays.showResult,
    [SIGNAL.onAir]: teacher.setOnAir,
    [SIGNAL.nextRoom]: ({ enter: url }: { enter: string }) =>
      client &&
      changeRoom(client, () => client.invokeMethod.PCStageSwitch(PC_STAGE_ENUM.AFTER_CLASS, { url })),
  };
  useLecture(facts, client, overlays.beforeDestroy, showNotice, ({ signalManager }) => {
    for (const [signalNumber, handle] of Object.entries(signalHandlers)) {
      signalManager.signRegister(
        Number(signalNumber),
        ({ data, msg_id: id, time_produce: at }: ClassSignal) => handle({ ...data, id, at } as never),
      );
    }
  });

  /** Tells the whole class something through the service, this student too. Returns whether the service took it. */
  async function sendToClass(message: object): Promise<boolean> {
    try {
      await request('room/tell', { lessonId: facts.lessonId, ...message });
      return true;
    } catch (error) {
      showNotice((error as Error).message);
      return false;
    }
  }
  const say = (text: string) => sendToClass({ text });
  const toggleHand = async () => {
    const isRaised = !isHandUp.value;
    isHandUp.value = isRaised;
    // The teacher sees only what the service has taken, so the student must not wait with a raised hand.
    if (!(await sendToClass({ hand: isRaised })) && isHandUp.value === isRaised) isHandUp.value = !isRaised;
  };

  return { lines: chatLines, stars, isHandUp, say, toggleHand };
}
