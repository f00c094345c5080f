import { plainPanel } from '../../../../artwork/feedback-panel';

export default plainPanel(
  { headline: '没有参与', mood: 'asleep', look: 'mint', sentence: '下次要积极参与哦' },
  53,
);
