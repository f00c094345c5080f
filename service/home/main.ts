import { createApp } from 'vue';
import { ignoreStrayClicks } from '../../pages/kit/stray-clicks';
import '../../pages/kit/theme.css';
import HomePage from './HomePage.vue';

ignoreStrayClicks();
createApp(HomePage).mount('#app');
