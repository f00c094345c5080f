import { createApp } from 'vue';
import '../kit/theme.css';
import '../kit/tools.css';
import ViewsPage from './ViewsPage.vue';

createApp(ViewsPage).mount('#app');
