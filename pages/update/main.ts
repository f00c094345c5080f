import { createApp } from 'vue';
import '../kit/theme.css';
import { ShellPageBridge } from '../kit/shell-page-bridge';
import UpdatePage from './UpdatePage.vue';
import { NEWER_PAGE } from './update-state';

const bridge = new ShellPageBridge();
const flow = {
  send: (channel: string, value: object) => void bridge.emitAction(channel, value),
  on: (channel: string, listener: (value: unknown) => void) => bridge.onAction(channel, listener),
};
createApp(UpdatePage, { flow, kind: NEWER_PAGE }).mount('#app');
