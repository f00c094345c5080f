/** Screenshots that the student takes of a lesson. */
import { onBeforeUnmount, ref } from 'vue';
import type { PpapiRecordPlayer } from '../recorded-player';
import { picturePath } from '../shot-screen';

/** Milliseconds. Of several presses the last one counts. */
const PAUSE = 300;
const TIP_SHOWN_MS = 4000;
const SAVING_LIMIT_MS = 3000;

export function useCapture(player: PpapiRecordPlayer) {
  /** What the student is told. */
  const tip = ref<'saved' | 'failed'>();
  let imgSavePath = '';
  /** Whether the next saved picture is a screenshot: pictures of marks are reported by the same event. */
  let isAwaited = false;
  let taking: ReturnType<typeof setTimeout> | undefined;
  let hiding: ReturnType<typeof setTimeout> | undefined;
  onBeforeUnmount(() => {
    clearTimeout(taking);
    clearTimeout(hiding);
  });

  const hide = () => {
    tip.value = undefined;
  };
  function tell(result: 'saved' | 'failed'): void {
    tip.value = result;
    clearTimeout(hiding);
    hiding = setTimeout(hide, TIP_SHOWN_MS);
  }
  return {
    tip,
    shotScreen(): void {
      clearTimeout(taking);
      clearTimeout(hiding);
      taking = setTimeout(() => {
        imgSavePath = picturePath();
        isAwaited = true;
        hiding = setTimeout(tell, SAVING_LIMIT_MS, 'failed');
        player.snipping(imgSavePath);
      }, PAUSE);
    },
    saved(): void {
      if (isAwaited) tell('saved');
      isAwaited = false;
    },
    showScreenShot(): void {
      if (document.fullscreenElement) void document.exitFullscreen();
      hide();
      player.showScreenShot(imgSavePath);
    },
  };
}
