import { createApp } from 'vue';
import '../kit/theme.css';
import DefaultDialog from './DefaultDialog.vue';

createApp(DefaultDialog).mount('#app');
