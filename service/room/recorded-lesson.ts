import { computed, onMounted, onUnmounted, ref } from 'vue';
import type { RecordedQuestion, Recording } from '../room-facts';
import type { RoomClient } from './hosts';

const TICK = 250;

/**
 * A recorded lesson that stops for its questions: the page keeps the time, and the client opens and closes them. A
 * student who comes back finds the lesson at the same place, which the page stores under the name `place`.
 */
export function useRecordedLesson(place: string, recording: Recording, client: RoomClient | undefined) {
  const furthestPlace = `${place}-furthest`;
  const stored = (key: string) => Number(localStorage.getItem(key)) || 0;
  const time = ref(stored(place));
  /** How far the student has ever come, in seconds: jumps are allowed up to there. */
  const furthest = ref(Math.max(time.value, stored(furthestPlace)));
  const isPaused = ref(false);
  const asked = ref<RecordedQuestion>();
  /** Seconds for which the open question has waited for its answer. */
  const waited = ref(0);
  const isOver = computed(() => time.value >= recording.seconds);

  let played: Promise<unknown> = Promise.resolve();
  /**
   * Has the client play one action after the other. It refuses an action during another one, so that a question which
   * is closed while it loads would stay open.
   */
  function play(action: 'send' | 'close', { interactId }: RecordedQuestion): void {
    played = played.then(() => client?.aiSignalPlayer.playAction({ action, data: { interactId } }));
  }

  function open(question: RecordedQuestion): void {
    asked.value = question;
    waited.value = 0;
    play('send', question);
  }

  function goOn(): void {
    if (!asked.value) return;
    play('close', asked.value);
    asked.value = undefined;
  }

  function step(): void {
    const seconds = TICK / 1000;
    if (asked.value) {
      waited.value += seconds;
      if (waited.value >= asked.value.seconds) goOn();
    } else if (!isPaused.value && !isOver.value) {
      const before = time.value;
      time.value += seconds;
      furthest.value = Math.max(furthest.value, time.value);
      localStorage.setItem(place, String(before));
      localStorage.setItem(furthestPlace, String(furthest.value));
      const next = recording.questions.find(({ at }) => at > before && at <= time.value);
      if (next) open(next);
    }
  }

  function jump(seconds: number): void {
    goOn();
    time.value = seconds;
  }

  let timer: ReturnType<typeof setInterval>;
  onMounted(() => {
    timer = setInterval(step, TICK);
  });
  onUnmounted(() => clearInterval(timer));

  return { time, furthest, isPaused, isOver, asked, goOn, jump };
}
