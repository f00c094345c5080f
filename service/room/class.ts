import { createApp } from 'vue';
import '../../pages/kit/theme.css';
import ClassRoom from './ClassRoom.vue';
import { classroomHost } from './hosts';

createApp(ClassRoom, { host: classroomHost() }).mount('#app');
