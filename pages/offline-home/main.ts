import { createApp } from 'vue';
import './page-sdk';
import '../kit/theme.css';
import OfflineHomeApp from './OfflineHomeApp.vue';

createApp(OfflineHomeApp).mount('#app');
