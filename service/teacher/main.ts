import { createApp } from 'vue';
import '../../pages/kit/theme.css';
import TeacherDesk from './TeacherDesk.vue';

createApp(TeacherDesk).mount('#app');
