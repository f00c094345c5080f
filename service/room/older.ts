import { createApp } from 'vue';
import '../../pages/kit/theme.css';
import ClassRoom from './ClassRoom.vue';
import { olderHost } from './hosts';

createApp(ClassRoom, { host: olderHost() }).mount('#app');
