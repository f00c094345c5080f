import { createApp } from 'vue';
import '../kit/theme.css';
import OfflineHome from './OfflineHome.vue';

createApp(OfflineHome).mount('#app');
