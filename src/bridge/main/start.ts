/** The main process's side of the first host object. Both kinds of pages can be served side by side. */
import { qelLocalStorage } from '../../base/store/local-storage';
import { runtimeConfig } from '../../config';
import { messages } from '../../shell';
import { OFFLINE_SNAPSHOT_CHANNEL } from '../../vocabulary/first-generation';
import { serveDelegate } from './delegate-dispatcher';
import { DacetClientEmitOnBackend } from './event-bus';
import { serveFileBus, serveFileChannels } from './file-manager';
import { serveHostWindow } from './host-window';
import { serveIsolatedMethods } from './isolated-transport';
import { serveLectureBus, serveLectureChannels } from './lecture-downloads';
import { serveIsolatedPreDownload, servePreDownload } from './pre-download';
import { serveStore } from './store-channels';
import { serveV3 } from './v3-methods';

/** Channels stay served for the life of the process: windows come and go, and each start finds them in place. */
function once(serve: () => void): () => void {
  let isServed = false;
  return () => {
    if (isServed) return;
    isServed = true;
    serve();
  };
}

const serveAllPages = once(() => {
  serveStore(messages);
  serveV3(messages);
  serveHostWindow(messages);
  // The student's record is among the entries: they are for the offline home page alone.
  messages.handleSync(OFFLINE_SNAPSHOT_CHANNEL, ({ frame }) =>
    frame.url === runtimeConfig.appOfflineMainHome ? qelLocalStorage.readFileSync() : undefined,
  );
});

/** For pages that share their globals with the bridge script. */
export const ipcInit = once(() => {
  serveAllPages();
  const bus = new DacetClientEmitOnBackend(messages);
  serveFileBus(bus);
  serveLectureBus(bus);
  servePreDownload(messages, 'v1');
  serveDelegate(messages);
});

/** For isolated pages. */
export const isolatedInit = once(() => {
  serveAllPages();
  serveFileChannels(messages);
  serveLectureChannels(messages);
  serveIsolatedPreDownload(messages);
  serveIsolatedMethods(messages);
});
