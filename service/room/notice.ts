import { ref } from 'vue';

/** Long enough to be read twice, and longer than the client takes to repeat what still holds. Milliseconds. */
const SHOW_TIME = 16_000;

/** Tells the student something; an empty text takes the last word back. */
export type Tell = (text: string) => void;

/** A word to the student that goes by itself. */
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
