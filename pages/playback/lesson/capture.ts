/** Screenshots that the student takes of a lesson. */
import { onBeforeUnmount, ref } from 'vue';
import type { PpapiRecordPlayer } from '../recorded-player';
import { createPicturePath } from '../shot-screen';

/** Of several presses within this time, the last one counts. */
const CAPTURE_DELAY_MS = 300;
const TIP_SHOWN_MS = 4000;
const SAVING_LIMIT_MS = 3000;

export function useCapture(player: PpapiRecordPlayer) {
  /** What the student is told. */
  const tip = ref<'saved' | 'failed'>();
  let imgSavePath = '';
  /** Whether the next saved picture is a screenshot: pictures of marks are reported by the same event. */
  let isCaptureAwaited = false;
  let captureTimer: ReturnType<typeof setTimeout> | undefined;
  let tipTimer: ReturnType<typeof setTimeout> | undefined;
  onBeforeUnmount(() => {
    clearTimeout(captureTimer);
    clearTimeout(tipTimer);
  });

  const hideTip = () => {
    tip.value = undefined;
  };
  function showTip(result: 'saved' | 'failed'): void {
    tip.value = result;
    clearTimeout(tipTimer);
    tipTimer = setTimeout(hideTip, TIP_SHOWN_MS);
  }
  return {
    tip,
    shotScreen(): void {
      clearTimeout(captureTimer);
      clearTimeout(tipTimer);
      captureTimer = setTimeout(() => {
        imgSavePath = createPicturePath();
        isCaptureAwaited = true;
        tipTimer = setTimeout(showTip, SAVING_LIMIT_MS, 'failed');
        player.snipping(imgSavePath);
      }, CAPTURE_DELAY_MS);
    },
    onPictureSaved(): void {
      if (isCaptureAwaited) showTip('saved');
      isCaptureAwaited = false;
    },
    showScreenShot(): void {
      if (document.fullscreenElement) void document.exitFullscreen();
      hideTip();
      player.showScreenShot(imgSavePath);
    },
  };
}
