import { createApp } from 'vue';
import '../../pages/kit/theme.css';
import MarkedLesson from './MarkedLesson.vue';

createApp(MarkedLesson).mount('#app');
