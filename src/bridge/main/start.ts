/** The main process's side of the first host object. Both kinds of pages can be served side by side. */
import { qelLocalStorage } from '../../base/store/local-storage';
import { appState, STATE } from '../../base/store/state-hub';
import { downloadsForPages } from '../../home/downloads-for-pages';
import { systemHelper } from '../../monitoring/system/system-helper';
import { serve } from '../../network/serve-channels';
import { desktop, messages } from '../../shell';
import {
  busMessages,
  sharedPageMessages,
  snapshotQuestion,
} from '../../vocabulary/contracts/first-generation';
import { mediaRequests } from '../../vocabulary/contracts/media';
import { LECTURE_DOWNLOAD } from '../../vocabulary/first-generation';
import { beforeClassBVHybrid } from './before-class-views';
import { dispatchCall } from './delegate-dispatcher';
import { dacetClientEmitOnBackend as bus } from './emit-on';
import { saveInOrder } from './file-changes';
import { answerFileRequest, serveFileChannels } from './file-manager';
import { serveHostWindow } from './host-window';
import { serveIsolatedMethods } from './isolated-transport';
import { serveLectureChannels } from './lesson-download-channels';
import { decodePicture } from './pictures';
import { serveIsolatedPreDownload, servePreDownload } from './pre-download';
import { serveStoreCopies, storeHybrid } from './store-channels';
import { serveV3 } from './v3-methods';

/** Runs `serveChannels` at the first call only: new windows call it again, but the channels are served already. */
function once(serveChannels: () => void): () => void {
  let isServed = false;
  return () => {
    if (isServed) return;
    isServed = true;
    serveChannels();
  };
}

/**
 * Ids of the processes in which players have run. They are never read back from the state, because pages can write text
 * of any length there.
 */
const playerProcessIds = new Set<number>();

const serveAllPages = once(() => {
  appState.setState(STATE.HOME.IS_IPC_INIT, true);
  storeHybrid._initContextBridgeMode();
  serveStoreCopies();
  serveV3(messages);
  serveHostWindow(messages);
  servePreDownload(messages, 'v2');
  beforeClassBVHybrid.init();
  serve(messages, mediaRequests, {
    mediaDevices_getVolume: () => systemHelper.queryVolume(),
    mediaDevices_setDefault: (_event, kind, label) => desktop.setDefaultDevice(kind, label),
    async player_getProcessId({ page }) {
      const id = await page.getOSProcessId();
      appState.setState(STATE.APP.PLAYER_PIDS, [...playerProcessIds.add(id)].join());
      return id;
    },
    player_savePicture: (_event, picture, path) => saveInOrder(path, decodePicture(picture)),
  });
  serve(messages, snapshotQuestion, { 'offline-snapshot': () => qelLocalStorage.readFileSync() });
});

/** For pages that share their globals with the bridge script. */
export const ipcInit = once(() => {
  serveAllPages();
  serve(bus, busMessages, {
    FileManagerChannel: answerFileRequest,
    IpcLectureDownloadChannel: (event, { event: method, data }) => {
      if (Object.hasOwn(LECTURE_DOWNLOAD, method)) downloadsForPages[method](event, data);
    },
  });
  serve(messages, sharedPageMessages, { DELEGATE_METHOD: dispatchCall, DACETEmit: bus.receive });
  servePreDownload(messages, 'v1');
});

/** For isolated pages. */
export const isolatedInit = once(() => {
  serveAllPages();
  serveFileChannels(messages);
  serveLectureChannels(messages);
  serveIsolatedPreDownload(messages);
  serveIsolatedMethods(messages);
});
