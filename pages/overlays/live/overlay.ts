/** What every overlay component is given, and how it ends. */
import { nextTick, onBeforeUnmount } from 'vue';
import { EV2ClientHandle } from '../../room/kernel/host';
import { CommonUIEvent, type CommonUIType } from '../../room/vocabulary/overlays';
import type { AnimationItem } from '../kit/animation';

export type Params = Record<string, unknown>;
export interface OverlayProps<Data extends object = Params> {
  /** What the classroom page sent. */
  data: Data;
  /** The name that the classroom page knows this showing by. */
  componentName?: string;
  /** Takes the overlay off the screen. */
  handlerClose(): void;
}

/** The timers and players of one showing: they end with it. */
export function useLifetime() {
  const timers = new Set<ReturnType<typeof setTimeout>>();
  const players = new Set<AnimationItem>();
  let isOver = false;

  function end(): void {
    isOver = true;
    for (const timer of timers) clearTimeout(timer);
    for (const player of players) player.destroy();
    timers.clear();
    players.clear();
  }
  onBeforeUnmount(end);

  return {
    get isOver() {
      return isOver;
    },
    after(milliseconds: number, act: () => void): void {
      if (!isOver) timers.add(setTimeout(act, milliseconds));
    },
    /** A player that is ready only after the end is destroyed at once. */
    async playing(creating: Promise<AnimationItem | undefined>): Promise<AnimationItem | undefined> {
      const player = await creating;
      if (isOver) player?.destroy();
      else if (player) players.add(player);
      return isOver ? undefined : player;
    },
  };
}

/** Hides the overlay and tells whoever opened it, once. */
export function useFinish(type: CommonUIType, { componentName, handlerClose }: OverlayProps, delay = 0) {
  let isFinished = false;
  return async function finish(details: Params = {}): Promise<void> {
    if (isFinished) return;
    isFinished = true;
    handlerClose();
    await nextTick();
    const tell = () =>
      EV2ClientHandle.invokeEmitOn.emit(CommonUIEvent.onCloseClick, { ...details, componentName, type });
    if (delay > 0) setTimeout(tell, delay);
    else tell();
  };
}
