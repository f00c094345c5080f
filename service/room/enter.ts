import { createApp } from 'vue';
import '../../pages/kit/theme.css';
import EntrancePage from './EntrancePage.vue';

createApp(EntrancePage).mount('#app');
