import { rewardPanel } from '../../../../scripts/artwork/feedback-panel';
import { pencil } from '../../../../scripts/artwork/props';

export default rewardPanel(
  { headline: '没答对哦', mood: 'thinking', look: 'sky', with: pencil(196, 168, 1, 18) },
  70,
);
