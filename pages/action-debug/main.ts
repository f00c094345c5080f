import { createApp } from 'vue';
import '../kit/theme.css';
import '../kit/tools.css';
import ActionPage from './ActionPage.vue';

createApp(ActionPage).mount('#app');
