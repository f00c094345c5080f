import { createApp, h } from 'vue';
import '../../pages/kit/theme.css';
import type { RoomFacts } from '../room-facts';
import OlderClass from './OlderClass.vue';
import RoomPage from './RoomPage.vue';

const room = ({ facts }: { facts: RoomFacts }) => h(OlderClass, { facts });
createApp(() => h(RoomPage, null, { default: room })).mount('#app');
