import { createApp, h } from 'vue';
import '../../pages/kit/theme.css';
import LiveClass from './LiveClass.vue';
import RoomPage from './RoomPage.vue';

createApp(() => h(RoomPage, null, { default: (room: object) => h(LiveClass, room as never) })).mount('#app');
