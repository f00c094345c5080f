import { createApp, h } from 'vue';
import { ignoreStrayClicks } from '../../pages/kit/stray-clicks';
import '../../pages/kit/theme.css';
import type { RoomFacts } from '../room-facts';
import AiClass from './AiClass.vue';
import EntrancePage from './EntrancePage.vue';
import LiveClass from './LiveClass.vue';
import type { ShowNotice } from './notice';
import OlderClass from './OlderClass.vue';
import RoomPage from './RoomPage.vue';

type ChooseClass = (facts: RoomFacts) => typeof LiveClass | typeof AiClass | typeof OlderClass;
const createRoomPage = (choose: ChooseClass) => () =>
  h(RoomPage, null, {
    default: (slotProps: { facts: RoomFacts; showNotice: ShowNotice }) =>
      h(choose(slotProps.facts), slotProps),
  });

/** The pages, by the last part of the address. */
const PAGES: Record<string, () => ReturnType<typeof h>> = {
  enter: () => h(EntrancePage),
  room: createRoomPage(({ recording }) => (recording ? AiClass : LiveClass)),
  older: createRoomPage(() => OlderClass),
};

ignoreStrayClicks();
createApp(PAGES[location.pathname.split('/').at(-1)!]!).mount('#app');
