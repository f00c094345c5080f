import { createApp } from 'vue';
import { ignoreStrayClicks } from '../../pages/kit/stray-clicks';
import '../../pages/kit/theme.css';
import MarkedLesson from './MarkedLesson.vue';

ignoreStrayClicks();
createApp(MarkedLesson).mount('#app');
