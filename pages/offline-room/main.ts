import { createApp } from 'vue';
import { growWithWindow } from '../kit/grow-with-window';
import { ignoreStrayClicks } from '../kit/stray-clicks';
import '../kit/theme.css';
import { findHost } from '../room/kernel/host';
import { installPageLogging } from '../room/kernel/logger';
import type { OfflineRoomHost } from './host';
import RoomApp from './RoomApp.vue';
import { createLessonRoom, roomKey } from './room';

const MODULES = [
  'pages',
  'request',
  'signal',
  'follow',
  'container',
  'media',
  'player',
  'system',
  'commonData',
];

installPageLogging({ repository: 'local', modules: MODULES, level: 2, timeShow: true });
// If the lesson isn't stored, the host object has no `extInfo`. The page then opens with default data, and says that
// the film is missing.
const room = createLessonRoom(findHost() as unknown as OfflineRoomHost);
Object.assign(globalThis, { _dacet: room._dacet });
growWithWindow();
ignoreStrayClicks();
createApp(RoomApp).provide(roomKey, room).mount('#app');
