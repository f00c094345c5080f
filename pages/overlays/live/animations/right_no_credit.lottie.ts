import { plainPanel } from '../../../../artwork/feedback-panel';

export default plainPanel({ headline: '回答正确', mood: 'cheering', look: 'sun', isParty: true }, 53);
