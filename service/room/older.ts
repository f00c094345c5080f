import { createApp, h } from 'vue';
import '../../pages/kit/theme.css';
import OlderClass from './OlderClass.vue';
import RoomPage from './RoomPage.vue';

createApp(() => h(RoomPage, null, { default: (room: object) => h(OlderClass, room as never) })).mount('#app');
