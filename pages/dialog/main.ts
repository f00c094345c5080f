import { createApp } from 'vue';
import { ignoreStrayClicks } from '../kit/stray-clicks';
import '../kit/theme.css';
import SkinnedDialog from './SkinnedDialog.vue';

ignoreStrayClicks();
createApp(SkinnedDialog).mount('#app');
