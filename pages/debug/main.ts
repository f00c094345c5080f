import { createApp } from 'vue';
import '../kit/theme.css';
import '../kit/tools.css';
import DebugPage from './DebugPage.vue';

createApp(DebugPage).mount('#app');
