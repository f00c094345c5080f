/** What a recorded lesson shows between its questions: the page whose number stands behind "#" in the address. */
import { createApp, h, reactive } from 'vue';
import { ignoreStrayClicks } from '../../pages/kit/stray-clicks';
import '../courseware/kit/paper.css';
import LessonPages from '../courseware/pages/LessonPages.vue';

const state = reactive({ page: 0 });
const turnPage = () => {
  state.page = Number(location.hash.slice(1));
};
turnPage();
addEventListener('hashchange', turnPage);
ignoreStrayClicks();
createApp({ render: () => h(LessonPages, state) }).mount('#app');
