import { resultCard } from '../../../../artwork/result-card';

export default resultCard(
  { headline: '回答正确', mood: 'cheering', look: 'sun', cardColor: '#fff3d6', isParty: true },
  { size: [715, 715], rate: 20, frames: [12, 24] },
);
