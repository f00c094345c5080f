import { animation, picture } from '../../../../artwork/lottie';
import { loudspeaker } from '../../../../artwork/props';

export default animation({ size: [100, 100], rate: 15, frames: [20, 30] }, [
  picture(loudspeaker(44, 50, 0.84), [100, 100], {
    opacity: [
      [20, 0],
      [27, 100],
    ],
    scale: [
      [20, 70, 'spring'],
      [27, 100],
    ],
  }),
]);
