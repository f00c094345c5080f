import { ref } from 'vue';

/**
 * How long a notice is shown: long enough to be read twice, and longer than the client takes to repeat a notice that
 * still holds.
 */
const SHOW_TIME_MS = 16_000;

/** Shows a notice to the student. An empty text removes the one that is shown. */
export type ShowNotice = (text: string) => void;

/** A notice to the student, which disappears by itself. */
export function useNotice() {
  const notice = ref('');
  let timer: ReturnType<typeof setTimeout> | undefined;
  const showNotice: ShowNotice = text => {
    notice.value = text;
    clearTimeout(timer);
    if (text) timer = setTimeout(() => showNotice(''), SHOW_TIME_MS);
  };
  return { notice, showNotice };
}
