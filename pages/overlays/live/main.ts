import { createApp } from 'vue';
import { ignoreStrayClicks } from '../../kit/stray-clicks';
import '../../kit/theme.css';
import '../kit/overlay.css';
import { subscribeStoreSync } from '../../room/store/store-sync';
import { RoomViewEvent } from '../../room/vocabulary/view-events';
import { notices } from './notices';
import OverlayRootPage from './OverlayRoot.vue';
import { host, room } from './room';
import { OverlayRoot } from './root';
import { requestStudentId, startTracker } from './tracker';

ignoreStrayClicks();
const root = new OverlayRoot(notices, host);
const app = createApp(OverlayRootPage, { root });
app.config.errorHandler = (error, component, info) => {
  console.error('[common-ui] [errorHandler] err: %o, vm: %o, info: %o', error, component, info);
  host.invokeEmitOn.emit?.(RoomViewEvent.commonUIGlobalErrorReset);
};
subscribeStoreSync(host.invokeEmitOn, room.store, ['setEnergyData']);
app.mount('#app');
const UIInject: typeof root.UIInject = (...args) => {
  requestStudentId();
  root.UIInject(...args);
};
Object.assign(globalThis, { UIInject });
// The view may be closed while it shows the camera: the lesson still gets its camera back.
addEventListener('pagehide', () => root.handlerClose('CameraUpload'));
startTracker();
