import { createApp } from 'vue';
import { growWithWindow } from '../kit/grow-with-window';
import '../kit/theme.css';
import { installPageLogging } from '../room/kernel/logger';
import RoomApp from './RoomApp.vue';
import { _dacet } from './room';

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

Object.assign(globalThis, { _dacet });
installPageLogging({ repository: 'local', modules: MODULES, level: 2, timeShow: true });
growWithWindow();
createApp(RoomApp).mount('#app');
