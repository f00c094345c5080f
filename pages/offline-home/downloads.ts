import { clientDownloads } from '../downloads/client-downloads';
import { PlaybackDownloadManager } from '../downloads/playback-downloads';
import { config } from './config';
import { LobbyStore } from './lobby-store';

/** The student's lessons, for as long as the page is open. In a plain browser there are none. */
export const downloads =
  config.client &&
  new PlaybackDownloadManager({ uid: () => LobbyStore.state.uid, host: clientDownloads(config.client) });

export function getCacheList(): void {
  if (LobbyStore.state.isLogin)
    downloads?.getCacheFiles().catch(error => console.error('getCacheFiles fail', error));
}
