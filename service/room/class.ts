import { createApp, h } from 'vue';
import '../../pages/kit/theme.css';
import type { RoomFacts } from '../room-facts';
import AiClass from './AiClass.vue';
import LiveClass from './LiveClass.vue';
import RoomPage from './RoomPage.vue';

const room = ({ facts }: { facts: RoomFacts }) => h(facts.recording ? AiClass : LiveClass, { facts });
createApp(() => h(RoomPage, null, { default: room })).mount('#app');
