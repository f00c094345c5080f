import { animation, repeated } from '../../../../artwork/lottie';
import { actor, popping } from '../../../../artwork/stage';

/** The bird waves: the class is waiting for an answer. */
export default animation({ size: [224, 174], rate: 15, frames: [0, 30] }, [
  actor({
    mood: 'cheering',
    wings: repeated([30, 115], { from: 6, until: 30, step: 4 }),
    at: [112, 96],
    scale: popping(0, 8, 68),
  }),
]);
