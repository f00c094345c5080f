import { createApp } from 'vue';
import '../kit/theme.css';
import OlderLaunchPage from './OlderLaunchPage.vue';

createApp(OlderLaunchPage).mount('#app');
