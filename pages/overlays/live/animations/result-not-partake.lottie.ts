import { dreams } from '../../../../artwork/props';
import { resultCard } from '../../../../artwork/result-card';

export default resultCard(
  { headline: '没有作答', mood: 'asleep', look: 'mint', cardColor: '#e6f6f2', with: dreams(196, 50) },
  { size: [583, 590], rate: 20, frames: [12, 28] },
);
