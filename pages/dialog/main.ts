import { createApp } from 'vue';
import '../kit/theme.css';
import SkinnedDialog from './SkinnedDialog.vue';

createApp(SkinnedDialog).mount('#app');
