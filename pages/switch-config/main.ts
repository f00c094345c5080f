import { createApp } from 'vue';
import '../kit/theme.css';
import '../kit/tools.css';
import SwitchPage from './SwitchPage.vue';

createApp(SwitchPage).mount('#app');
