import { createApp } from 'vue';
import '../kit/theme.css';
import ToastPage from './ToastPage.vue';

createApp(ToastPage).mount('#app');
