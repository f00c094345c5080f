import { createApp } from 'vue';
import '../kit/theme.css';
import ProgramErrorPage from './ProgramErrorPage.vue';

createApp(ProgramErrorPage).mount('#app');
