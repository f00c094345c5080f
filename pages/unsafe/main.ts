import { createApp } from 'vue';
import '../kit/theme.css';
import UnsafePage from './UnsafePage.vue';

createApp(UnsafePage).mount('#app');
