import { createApp } from 'vue';
import '../kit/theme.css';
import LoadingPage from './LoadingPage.vue';

createApp(LoadingPage).mount('#app');
