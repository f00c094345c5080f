import { flag } from '../../../../artwork/props';
import { resultCard } from '../../../../artwork/result-card';

export default resultCard(
  {
    headline: '继续加油',
    mood: 'smiling',
    look: 'coral',
    cardColor: '#fff3d6',
    with: flag(30, 110, 0.9, -8),
  },
  { size: [720, 720], rate: 25, frames: [0, 25] },
);
