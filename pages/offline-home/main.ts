import { createApp } from 'vue';
import '../kit/theme.css';
import OfflineHomeApp from './OfflineHomeApp.vue';

createApp(OfflineHomeApp).mount('#app');
