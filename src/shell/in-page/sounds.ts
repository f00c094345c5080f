import { scriptOf } from '../tools/script-of';

/**
 * Runs in every frame. When its audio process dies, the browser suspends each `AudioContext`, and only the page can
 * resume it. Pages don't expect that: a game would be silent until the student leaves it.
 */
export const SOUNDS_SCRIPT = scriptOf(resumeSounds);

function resumeSounds(): void {
  /** While there is nothing to play the sound on, each try fails, and causes the next one. */
  const RETRY_DELAY_MS = 1000;
  globalThis.AudioContext = new Proxy(AudioContext, {
    construct(target, args, newTarget) {
      const context: AudioContext = Reflect.construct(target, args, newTarget);
      const resume = async () => {
        if (context.state !== 'suspended') return;
        // After a try that failed, the browser ignores `resume` until `suspend` has been called.
        await context.suspend();
        await context.resume();
      };
      let timer: ReturnType<typeof setTimeout>;
      context.addEventListener('error', () => {
        clearTimeout(timer);
        timer = setTimeout(() => resume().catch(() => {}), RETRY_DELAY_MS);
      });
      return context;
    },
  });
}
