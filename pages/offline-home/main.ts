import { createApp } from 'vue';
import './page-sdk';
import { ignoreStrayClicks } from '../kit/stray-clicks';
import '../kit/theme.css';
import OfflineHomeApp from './OfflineHomeApp.vue';

ignoreStrayClicks();
createApp(OfflineHomeApp).mount('#app');
