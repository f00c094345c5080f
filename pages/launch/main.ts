import { createApp } from 'vue';
import '../kit/theme.css';
import LaunchPage from './LaunchPage.vue';

createApp(LaunchPage).mount('#app');
