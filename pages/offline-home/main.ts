import { createApp } from 'vue';
import './page-globals';
import { ignoreStrayClicks } from '../kit/stray-clicks';
import '../kit/theme.css';
import OfflineHomeApp from './OfflineHomeApp.vue';

ignoreStrayClicks();
createApp(OfflineHomeApp).mount('#app');
