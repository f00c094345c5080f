/** The lesson's pages. They stay open for the whole class; the teacher turns them. */
import { createApp, h, reactive } from 'vue';
import { sendUnsentAnswers } from '../kit/answers';
import { serveContainer } from '../kit/container';
import '../kit/paper.css';
import LessonPages from './LessonPages.vue';

const state = reactive({ page: 0 });
createApp({ render: () => h(LessonPages, state) }).mount('#app');

const turnTo = ({ page }: Record<string, unknown>) => {
  state.page = Number(page) || 0;
};
serveContainer({
  open(data, { uid }) {
    turnTo(data);
    // All courseware with questions: new courseware of this kind has to be added here.
    void sendUnsentAnswers(['choice', 'drag'], uid);
  },
  change: turnTo,
  clear: () => turnTo({}),
  onSignal: turnTo,
});
