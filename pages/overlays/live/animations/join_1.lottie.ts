import { plainPanel } from '../../../../artwork/feedback-panel';

export default plainPanel(
  { headline: '参与成功', mood: 'cheering', look: 'sun', isParty: true, sentence: '谢谢你的参与' },
  53,
);
