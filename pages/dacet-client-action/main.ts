import { createApp } from 'vue';
import '../kit/theme.css';
import '../kit/tools.css';
import HostCallsPage from './HostCallsPage.vue';

createApp(HostCallsPage).mount('#app');
