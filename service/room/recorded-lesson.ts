import { computed, onMounted, onUnmounted, ref } from 'vue';
import type { RecordedQuestion, Recording } from '../room-facts';
import type { RoomClient } from './hosts';

const TICK_MS = 250;

/**
 * A recorded lesson that stops for its questions: the page keeps the time, and the client opens and closes them. A
 * student who comes back finds the lesson at the same place, which the page stores under `storageKey`.
 */
export function useRecordedLesson(storageKey: string, recording: Recording, client: RoomClient | undefined) {
  const furthestKey = `${storageKey}-furthest`;
  const readSeconds = (key: string) => Number(localStorage.getItem(key)) || 0;
  const currentSeconds = ref(readSeconds(storageKey));
  /** How far the student has ever come, in seconds: jumps are allowed up to there. */
  const furthestSeconds = ref(Math.max(currentSeconds.value, readSeconds(furthestKey)));
  const isPaused = ref(false);
  const currentQuestion = ref<RecordedQuestion>();
  /** Seconds for which the open question has waited for its answer. */
  const waitedSeconds = ref(0);
  const isOver = computed(() => currentSeconds.value >= recording.seconds);

  let whenLastActionDone: Promise<unknown> = Promise.resolve();
  /**
   * Has the client play one action after the other. It refuses an action during another one, so that a question which
   * is closed while it loads would stay open.
   */
  function playAction(action: 'send' | 'close', { interactId }: RecordedQuestion): void {
    whenLastActionDone = whenLastActionDone.then(() =>
      client?.aiSignalPlayer.playAction({ action, data: { interactId } }),
    );
  }

  function openQuestion(question: RecordedQuestion): void {
    currentQuestion.value = question;
    waitedSeconds.value = 0;
    playAction('send', question);
  }

  function closeQuestion(): void {
    if (!currentQuestion.value) return;
    playAction('close', currentQuestion.value);
    currentQuestion.value = undefined;
  }

  function tick(): void {
    const seconds = TICK_MS / 1000;
    if (currentQuestion.value) {
      waitedSeconds.value += seconds;
      if (waitedSeconds.value >= currentQuestion.value.openSeconds) closeQuestion();
    } else if (!isPaused.value && !isOver.value) {
      const earlierSeconds = currentSeconds.value;
      currentSeconds.value += seconds;
      furthestSeconds.value = Math.max(furthestSeconds.value, currentSeconds.value);
      localStorage.setItem(storageKey, String(earlierSeconds));
      localStorage.setItem(furthestKey, String(furthestSeconds.value));
      const nextQuestion = recording.questions.find(
        ({ at }) => at > earlierSeconds && at <= currentSeconds.value,
      );
      if (nextQuestion) openQuestion(nextQuestion);
    }
  }

  function jump(seconds: number): void {
    closeQuestion();
    currentSeconds.value = seconds;
  }

  let timer: ReturnType<typeof setInterval>;
  onMounted(() => {
    timer = setInterval(tick, TICK_MS);
  });
  onUnmounted(() => clearInterval(timer));

  return { currentSeconds, furthestSeconds, isPaused, isOver, currentQuestion, closeQuestion, jump };
}
