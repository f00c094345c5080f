import { createApp, h } from 'vue';
import { ignoreStrayClicks } from '../../pages/kit/stray-clicks';
import '../../pages/kit/theme.css';
import type { RoomFacts } from '../room-facts';
import AiClass from './AiClass.vue';
import EntrancePage from './EntrancePage.vue';
import LiveClass from './LiveClass.vue';
import type { Tell } from './notice';
import OlderClass from './OlderClass.vue';
import RoomPage from './RoomPage.vue';

type Room = (facts: RoomFacts) => typeof LiveClass | typeof AiClass | typeof OlderClass;
const room = (choose: Room) => () =>
  h(RoomPage, null, { default: (given: { facts: RoomFacts; tell: Tell }) => h(choose(given.facts), given) });

/** The pages, by the last part of the address. */
const PAGES: Record<string, () => ReturnType<typeof h>> = {
  enter: () => h(EntrancePage),
  room: room(({ recording }) => (recording ? AiClass : LiveClass)),
  older: room(() => OlderClass),
};

ignoreStrayClicks();
createApp(PAGES[location.pathname.split('/').at(-1)!]!).mount('#app');
