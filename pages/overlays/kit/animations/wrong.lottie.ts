import { rewardPanel } from '../../../../artwork/feedback-panel';
import { pencil } from '../../../../artwork/props';

export default rewardPanel(
  { headline: '没答对哦', mood: 'thinking', look: 'sky', with: pencil(196, 168, 1, 18) },
  70,
);
