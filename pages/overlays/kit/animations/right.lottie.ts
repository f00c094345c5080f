import { rewardPanel } from '../../../../artwork/feedback-panel';

export default rewardPanel({ headline: '回答正确', mood: 'cheering', look: 'sun', isParty: true }, 94);
