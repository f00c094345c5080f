import { createApp } from 'vue';
import { ignoreStrayClicks } from '../kit/stray-clicks';
import '../kit/theme.css';
import DefaultDialog from './DefaultDialog.vue';

ignoreStrayClicks();
createApp(DefaultDialog).mount('#app');
