import { reactive, ref } from 'vue';
import { type ClassSignal, PC_STAGE_ENUM } from '../../src/vocabulary';
import { SIGNAL } from '../class/lessons';
import { ask } from '../home/service';
import type { RoomFacts, Said } from '../room-facts';
import type { ChatLine } from './ChatBox.vue';
import type { RoomClient } from './hosts';
import { changeRoom } from './leaving';
import { useLecture } from './lecture';
import type { useLiveOverlays } from './live-overlays';
import type { useLiveTeacher } from './live-teacher';
import type { Tell } from './notice';

/** A class that is held just now: what the others do arrives as signals, what this student does goes to the service. */
export function useLiveClass(
  facts: RoomFacts,
  client: RoomClient | undefined,
  overlays: Pick<ReturnType<typeof useLiveOverlays>, 'open' | 'tellResult' | 'beforeDestroy'>,
  teacher: Pick<ReturnType<typeof useLiveTeacher>, 'hear'>,
  tell: Tell,
) {
  const me = facts.classmates[0]!.uid;
  const lines = reactive<ChatLine[]>([]);
  const stars = reactive<Record<string, number>>(
    Object.fromEntries(facts.classmates.map(({ uid, stars }) => [uid, stars])),
  );
  const isHandUp = ref(false);

  const known = new Set<unknown>();
  const hearChat = ({ id, uid, name, text }: Said) => {
    // A student who enters late gets the earlier messages with the lesson's facts, and may get them again as signals.
    if (known.has(id)) return;
    known.add(id);
    const from = uid === me ? 'me' : uid ? 'classmate' : 'teacher';
    lines.push({ id: lines.length, name, text, from });
  };
  for (const said of facts.said) hearChat(said);

  const hearing: Record<number, (data: never) => void> = {
    [SIGNAL.chat]: hearChat,
    [SIGNAL.praise]: ({ uid, stars: more = 1 }: { uid?: string; stars?: number }) => {
      for (const one of uid ? [uid] : Object.keys(stars)) stars[one] = (stars[one] ?? 0) + more;
    },
    [SIGNAL.handsUp]: ({ on }: { on: boolean }) => {
      if (!on) isHandUp.value = false;
    },
    [SIGNAL.overlay]: overlays.open,
    [SIGNAL.result]: overlays.tellResult,
    [SIGNAL.onAir]: teacher.hear,
    [SIGNAL.nextRoom]: ({ enter: url }: { enter: string }) =>
      client &&
      changeRoom(client, () => client.invokeMethod.PCStageSwitch(PC_STAGE_ENUM.AFTER_CLASS, { url })),
  };
  useLecture(facts, client, overlays.beforeDestroy, tell, ({ signalManager }) => {
    for (const [number, hear] of Object.entries(hearing)) {
      signalManager.signRegister(Number(number), ({ data, msg_id: id, time_produce: at }: ClassSignal) =>
        hear({ ...data, id, at } as never),
      );
    }
  });

  /** Tells the whole class something through the service, this student too. Returns whether the service took it. */
  async function tellClass(what: object): Promise<boolean> {
    try {
      await ask('room/tell', { lessonId: facts.lessonId, ...what });
      return true;
    } catch (error) {
      tell((error as Error).message);
      return false;
    }
  }
  const say = (text: string) => tellClass({ text });
  const raiseHand = async () => {
    const on = !isHandUp.value;
    isHandUp.value = on;
    // The teacher sees only what the service has taken, so the student must not wait with a raised hand.
    if (!(await tellClass({ hand: on })) && isHandUp.value === on) isHandUp.value = !on;
  };

  return { lines, stars, isHandUp, say, raiseHand };
}
