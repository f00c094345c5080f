import { createApp } from 'vue';
import '../kit/theme.css';
import NotFoundPage from './NotFoundPage.vue';

createApp(NotFoundPage).mount('#app');
