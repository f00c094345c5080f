/** What a recorded lesson shows between its questions: the page whose number stands behind "#" in the address. */
import { createApp, h, reactive } from 'vue';
import { ignoreStrayClicks } from '../../pages/kit/stray-clicks';
import '../courseware/kit/paper.css';
import LessonPages from '../courseware/pages/LessonPages.vue';

const shown = reactive({ page: 0 });
const turn = () => {
  shown.page = Number(location.hash.slice(1));
};
turn();
addEventListener('hashchange', turn);
ignoreStrayClicks();
createApp({ render: () => h(LessonPages, shown) }).mount('#app');
