import { createApp } from 'vue';
import '../../pages/kit/theme.css';
import HomePage from './HomePage.vue';

createApp(HomePage).mount('#app');
