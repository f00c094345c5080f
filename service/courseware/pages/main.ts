/** The lesson's pages. They stay open for the whole class; the teacher turns them. */
import { createApp, h, reactive } from 'vue';
import { sendLeftAnswers } from '../kit/answers';
import { serveContainer } from '../kit/container';
import '../kit/paper.css';
import LessonPages from './LessonPages.vue';

const shown = reactive({ page: 0 });
createApp({ render: () => h(LessonPages, shown) }).mount('#app');

const turnTo = ({ page }: Record<string, unknown>) => {
  shown.page = Number(page) || 0;
};
serveContainer({
  open(data, { uid }) {
    turnTo(data);
    // All courseware with questions: new courseware of this kind has to be added here.
    void sendLeftAnswers(['choice', 'drag'], uid);
  },
  change: turnTo,
  clear: () => turnTo({}),
  hear: turnTo,
});
