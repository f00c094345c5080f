import { createApp } from 'vue';
import '../../kit/theme.css';
import '../kit/overlay.css';
import { EV2ClientHandle } from '../../room/kernel/host';
import { roomPagePlugin, startRoomLayer } from '../../room/plugin';
import { subscribeStoreSync } from '../../room/store/store-sync';
import { themeStore } from '../../room/themes/skins';
import { RoomViewEvent } from '../../room/vocabulary/view-events';
import { notices } from './notices';
import OverlayRootPage from './OverlayRoot.vue';
import { OverlayRoot } from './root';
import { startTracker } from './tracker';

const layer = startRoomLayer(themeStore);
const root = new OverlayRoot(notices);
const app = createApp(OverlayRootPage, { root });
app.use(roomPagePlugin(layer, themeStore));
app.config.errorHandler = (error, component, info) => {
  console.error('[common-ui] [errorHandler] err: %o, vm: %o, info: %o', error, component, info);
  EV2ClientHandle.invokeEmitOn.emit?.(RoomViewEvent.commonUIGlobalErrorReset);
};
subscribeStoreSync(layer.store, ['setEnergyData']);
app.mount('#app');
Object.assign(globalThis, { UIInject: root.UIInject });
// A view can be taken away with all that it shows: the lesson gets its camera back all the same.
addEventListener('pagehide', () => root.handlerClose('CameraUpload'));
startTracker();
