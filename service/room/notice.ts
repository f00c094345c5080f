import { ref } from 'vue';

/**
 * How long a notice is shown: long enough to be read twice, and longer than the client takes to repeat a notice that
 * still holds. Milliseconds.
 */
const SHOW_TIME = 16_000;

/** Shows a notice to the student. An empty text removes the one that is shown. */
export type Tell = (text: string) => void;

/** A notice to the student, which disappears by itself. */
export function useNotice() {
  const notice = ref('');
  let end: ReturnType<typeof setTimeout> | undefined;
  const tell: Tell = text => {
    notice.value = text;
    clearTimeout(end);
    if (text) end = setTimeout(() => tell(''), SHOW_TIME);
  };
  return { notice, tell };
}
