/** The page's animations by their names. Each is fetched when it is first played. */
import type { VectorAnimation } from '../kit/animation';

type Load = () => Promise<{ default: VectorAnimation }>;

const ANIMATIONS = {
  'lottie/right/loop.json': () => import('./animations/loop-right.lottie'),
  'lottie/wrong/loop.json': () => import('./animations/loop-wrong.lottie'),
  'lottie/submit/loop.json': () => import('./animations/loop-submit.lottie'),
  'assets/lottie/lottie-panel/right.json': () => import('../kit/animations/right.lottie'),
  'assets/lottie/lottie-panel/wrong.json': () => import('../kit/animations/wrong.lottie'),
  'assets/lottie/lottie-panel/join.json': () => import('../kit/animations/join.lottie'),
  credit: () => import('../kit/animations/credit.lottie'),
  bunting: () => import('../kit/animations/bunting.lottie'),
  fireworks: () => import('../kit/animations/fireworks.lottie'),
  classover: () => import('./animations/classover.lottie'),
} satisfies Record<string, Load>;

export const animationOf = async (name: keyof typeof ANIMATIONS): Promise<VectorAnimation> =>
  (await ANIMATIONS[name]()).default;
