import { animation, repeated } from '../../../../artwork/lottie';
import { notebook } from '../../../../artwork/props';
import { actor, popping } from '../../../../artwork/stage';

/** The bird shows the notebook in which the student's mistakes are. */
export default animation({ size: [224, 174], rate: 15, frames: [0, 60] }, [
  actor({
    mood: 'smiling',
    with: notebook(176, 168, 0.9, 10),
    wings: repeated([0, 26], { from: 8, until: 60, step: 8 }),
    turn: repeated([-3, 3], { from: 8, until: 60, step: 13 }),
    at: [112, 96],
    scale: popping(0, 8, 68),
  }),
]);
