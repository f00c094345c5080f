import { animation, type Key, repeated } from '../../../../artwork/lottie';
import { thumb } from '../../../../artwork/props';
import { actor, beams, confetti, popping, RIBBONS, ribbon } from '../../../../artwork/stage';

const turning: Key<number>[] = [
  [2, 0, 'linear'],
  [35, 40],
];

export default animation({ size: [600, 350], rate: 15, frames: [2, 35] }, [
  ...confetti([300, 190], { from: 8, length: 25, reach: [270, 170], count: 20 }),
  ribbon('讲得真棒', RIBBONS.coral, { at: [300, 292], scale: popping(5, 7, 78) }),
  actor({
    mood: 'cheering',
    with: thumb(200, 112, 0.9, 8),
    wings: repeated([20, 60], { from: 2, until: 35, step: 5 }),
    at: [300, 160],
    scale: popping(2, 8, 96),
  }),
  beams(190, { at: [300, 170], turn: turning }),
]);
