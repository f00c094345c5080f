import { rewardPanel } from '../../../../artwork/feedback-panel';

export default rewardPanel({ headline: '积极参与', mood: 'cheering', look: 'sun', isParty: true }, 94);
