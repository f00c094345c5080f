import { createApp } from 'vue';
import type { UpdatePushes, updatePageMessages } from '../../src/vocabulary/contracts/update';
import '../kit/theme.css';
import { ShellPageBridge } from '../kit/shell-page-bridge';
import { ignoreStrayClicks } from '../kit/stray-clicks';
import UpdatePage from './UpdatePage.vue';
import { NEWER_PAGE, type UpdateConnection } from './update-state';

const bridge = new ShellPageBridge<UpdatePushes, typeof updatePageMessages>();
const connection: UpdateConnection = {
  send: (channel, value) => void bridge.emitAction(channel, value),
  on: (channel, listener) => bridge.onAction(channel, listener),
};
ignoreStrayClicks();
createApp(UpdatePage, { connection, kind: NEWER_PAGE }).mount('#app');
