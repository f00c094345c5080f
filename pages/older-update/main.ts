import { createApp } from 'vue';
import '../kit/theme.css';
import OlderUpdatePage from './OlderUpdatePage.vue';

createApp(OlderUpdatePage).mount('#app');
