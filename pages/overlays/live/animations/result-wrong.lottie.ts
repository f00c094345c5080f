import { pencil } from '../../../../artwork/props';
import { resultCard } from '../../../../artwork/result-card';

export default resultCard(
  {
    headline: '没答对哦',
    mood: 'thinking',
    look: 'sky',
    cardColor: '#eaf4ff',
    with: pencil(196, 168, 1, 18),
  },
  { size: [583, 590], rate: 20, frames: [12, 28] },
);
