import { rewardPanel } from '../../../../artwork/feedback-panel';
import { dreams } from '../../../../artwork/props';

export default rewardPanel({ headline: '没有作答', mood: 'asleep', look: 'mint', with: dreams(196, 50) }, 70);
