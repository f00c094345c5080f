/** What the overlays of a live classroom have in common. */
import { onBeforeUnmount } from 'vue';
import { CommonUIEvent, type CommonUIType } from '../../room/vocabulary/overlays';
import { host } from './room';

export type Params = Record<string, unknown>;
export interface OverlayProps<Data extends object = Params> {
  type: CommonUIType;
  /** What the classroom page sent. */
  data: Data;
  /** The name that the classroom page knows this overlay by. */
  componentName: string;
  viewName: string;
  /** Takes the overlay off the screen at once. The page that opened it is told `delay` milliseconds later. */
  closeOverlay(delay?: number): void;
}

/** Timers that end with the overlay. */
export function useTimers() {
  const timers = new Set<ReturnType<typeof setTimeout>>();
  const clear = () => {
    for (const timer of timers) clearTimeout(timer);
    timers.clear();
  };
  onBeforeUnmount(clear);
  return {
    clear,
    after: (milliseconds: number, run: () => void) => void timers.add(setTimeout(run, milliseconds)),
  };
}

/** Asks the classroom page to play a sound. That page may have another address than this one, so it gets a full URL. */
export function requestSound(address?: string): void {
  const url = address && new URL(address, location.href).href;
  host.invokeEmitOn.emit(CommonUIEvent.commonUiPlayAudio, { url });
}
