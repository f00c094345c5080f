import { rewardPanel } from '../../../../artwork/feedback-panel';
import { flag } from '../../../../artwork/props';

export default rewardPanel(
  { headline: '继续加油', mood: 'smiling', look: 'coral', with: flag(30, 110, 0.9, -8) },
  70,
);
