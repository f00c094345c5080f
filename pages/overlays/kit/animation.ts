/** Vector animations of overlays. The player is loaded with the first of them. */
import type { AnimationItem, LottiePlayer } from 'lottie-web';
import { findHost } from '../../room/kernel/host';
import { readAnimationFolder, type VectorAnimation } from '../../room/themes/theme-files';

export type { AnimationItem, VectorAnimation };

/** Adds a method that the package's types lack. */
interface Player extends LottiePlayer {
  setSubframeRendering(isOn: boolean): void;
}
interface AnimationOptions {
  loop?: boolean;
  speed?: number;
  autoplay?: boolean;
  /** Draws no steps between the frames, which is easier for weak computers. */
  wholeFrames?: boolean;
}

/** Expressions in an animation are scripts, and a lesson's theme may bring any. */
const rendererSettings: object = { runExpressions: false };

/** Loads the player, once in a page. Best called while the first animation is still being loaded. */
export const loadPlayer = async (): Promise<Player> =>
  (await import('lottie-web/build/player/lottie_svg')).default as Player;

/** The player changes the data that it is given, so each player gets a copy. */
export async function createLottieAnimation(
  container: Element,
  animationData: VectorAnimation,
  { loop = true, speed = 0.5, autoplay = true, wholeFrames = true }: AnimationOptions = {},
): Promise<AnimationItem> {
  const player = await loadPlayer();
  // Settings of the whole player, which each animation takes over when it is made.
  player.setSubframeRendering(!wholeFrames);
  player.setQuality('low');
  const data = structuredClone(animationData);
  const settings = { container, loop, autoplay, animationData: data };
  const animation = player.loadAnimation({ ...settings, renderer: 'svg', rendererSettings });
  animation.setSpeed(speed);
  return animation;
}

/** The animation in a folder of a theme. */
export async function getSkinLottie(path: string): Promise<VectorAnimation | undefined> {
  console.log('[getSkinLottie] path = ', path);
  try {
    return await readAnimationFolder(path, findHost());
  } catch (error) {
    console.error('getSkinLottie', error);
    return undefined;
  }
}

/** Weak computers see the last picture instead of the movement. */
export function stopAtLastFrame(isLowDevice: unknown, animation?: AnimationItem): void {
  if (!isLowDevice || !animation) return;
  animation.goToAndStop(animation.getDuration(true) - 1, true);
  console.log('isLowDevice goToAndStop ', isLowDevice);
}

/** Moves an element that a style has placed already. */
export function shiftElementTranslate(id: string, right = 0, down = 0): void {
  const element = document.getElementById(id);
  const matrix = element && /^matrix\((.+)\)$/.exec(getComputedStyle(element).transform);
  if (!matrix) return;
  const values = matrix[1]!.split(', ').map(Number);
  values[4]! += right;
  values[5]! += down;
  element.style.transform = `matrix(${values.join(', ')})`;
}

/** The service may send an object instead of the text. It is ignored, since it holds no text. */
export function handlerTipsContent(text?: unknown): string {
  const isReadable = typeof text === 'string' || typeof text === 'number';
  return String((isReadable && text) || '').replace('本次学分', '本次激励');
}
