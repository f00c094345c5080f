import { rewardPanel } from '../../../../scripts/artwork/feedback-panel';
import { dreams } from '../../../../scripts/artwork/props';

export default rewardPanel({ headline: '没有作答', mood: 'asleep', look: 'mint', with: dreams(196, 50) }, 70);
