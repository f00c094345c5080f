import { onMounted, onUnmounted, ref } from 'vue';

const LETTERS_PER_SECOND = 6;
const PAUSE_MS = 2200;
/** A warm voice's notes (Hz): each letter sounds like one of them. */
const NOTES = [262, 294, 330, 349, 392];

/** Speaks one sentence after the other, with a short soft tone for each letter instead of words. */
export function useVoice(getSentences: () => string[]) {
  const sentence = ref('');
  const mouthOpening = ref(0);
  const isMuted = ref(false);
  const context = new AudioContext();
  const volume = new GainNode(context, { gain: 0.5 });
  volume.connect(context.destination);
  let timer: ReturnType<typeof setTimeout>;

  function playTone(letter: string): void {
    const now = context.currentTime;
    const tone = new OscillatorNode(context, {
      type: 'triangle',
      frequency: NOTES[letter.charCodeAt(0) % NOTES.length],
    });
    const envelope = new GainNode(context, { gain: 0 });
    envelope.gain.linearRampToValueAtTime(0.16, now + 0.02);
    envelope.gain.exponentialRampToValueAtTime(0.001, now + 0.14);
    tone.connect(envelope).connect(volume);
    tone.start(now);
    tone.stop(now + 0.16);
  }

  function speak(sentenceIndex: number, letterIndex: number): void {
    const allSentences = getSentences();
    const text = allSentences[sentenceIndex % allSentences.length] ?? '';
    sentence.value = text;
    const isOver = letterIndex >= text.length;
    const isHeard = /\p{L}|\p{N}/u.test(text[letterIndex] ?? '');
    mouthOpening.value = isHeard ? 0.35 + (text.charCodeAt(letterIndex) % 7) / 10 : 0;
    if (isHeard) playTone(text[letterIndex]!);
    timer = setTimeout(
      () => (isOver ? speak(sentenceIndex + 1, 0) : speak(sentenceIndex, letterIndex + 1)),
      isOver ? PAUSE_MS : 1000 / LETTERS_PER_SECOND,
    );
  }

  function setMuted(isNowMuted: boolean): void {
    isMuted.value = isNowMuted;
    volume.gain.value = isNowMuted ? 0 : 0.5;
  }

  onMounted(() => speak(0, 0));
  onUnmounted(() => {
    clearTimeout(timer);
    void context.close();
  });
  return { sentence, mouthOpening, isMuted, setMuted };
}
