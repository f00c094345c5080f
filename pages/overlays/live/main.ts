import { createApp } from 'vue';
import '../../kit/theme.css';
import '../kit/overlay.css';
import { subscribeStoreSync } from '../../room/store/store-sync';
import { RoomViewEvent } from '../../room/vocabulary/view-events';
import { notices } from './notices';
import OverlayRootPage from './OverlayRoot.vue';
import { host, room } from './room';
import { OverlayRoot } from './root';
import { learnStudent, startTracker } from './tracker';

const root = new OverlayRoot(notices, host);
const app = createApp(OverlayRootPage, { root });
app.config.errorHandler = (error, component, info) => {
  console.error('[common-ui] [errorHandler] err: %o, vm: %o, info: %o', error, component, info);
  host.invokeEmitOn.emit?.(RoomViewEvent.commonUIGlobalErrorReset);
};
subscribeStoreSync(host.invokeEmitOn, room.store, ['setEnergyData']);
app.mount('#app');
const UIInject: typeof root.UIInject = (...given) => {
  learnStudent();
  root.UIInject(...given);
};
Object.assign(globalThis, { UIInject });
// A view can be taken away with all that it shows: the lesson gets its camera back all the same.
addEventListener('pagehide', () => root.handlerClose('CameraUpload'));
startTracker();
