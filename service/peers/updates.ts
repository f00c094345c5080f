/** Offers newer installers, hands them out, and takes the report of who has upgraded. */
import { answerFile, type FileFaults } from '../file-faults';
import type { Peer, ServiceAnswer } from '../server';

const INSTALLER_PATH = '/installers/velmora-setup.exe';

export interface InstallerOffer {
  forceUpdate?: number | string;
  vc?: number;
  content?: string;
  /** By default the address of the stand-in's own installer. */
  url?: string;
}

export const updates = {
  /** The newer client that every check is told of. Undefined if there is none. */
  offer: undefined as InstallerOffer | undefined,
  /** If set, every check for updates gets this answer, whatever `offer` is. */
  checkFault: undefined as ServiceAnswer | undefined,
  reportFault: undefined as ServiceAnswer | undefined,
  fileFaults: {} as FileFaults,
  installer: Buffer.alloc(3_000_000, 'the newer client'),
  /** What `npm run sign` writes for the installer. */
  signature: undefined as object | undefined,
};

const DEFAULT_OFFER: InstallerOffer = {
  forceUpdate: 0,
  vc: 300,
  content: '课堂画面更清晰了-#修复了一些已知问题-#下载课程时断了网，可以接着下载',
};

export const peer: Peer = {
  name: 'updates',
  routes: [
    {
      method: 'POST',
      path: '/oskalui/switch/upgrade',
      answer({ origin }) {
        if (updates.checkFault) return updates.checkFault;
        if (!updates.offer) return { body: { errNo: 0, data: { match: 0 } } };
        const updateInfo = { taskId: 42, url: origin + INSTALLER_PATH, ...DEFAULT_OFFER, ...updates.offer };
        return { body: { errNo: 0, data: { match: 1, updateInfo } } };
      },
    },
    {
      method: 'POST',
      path: '/oskalui/switch/reported',
      answer: () => updates.reportFault ?? { body: { errNo: 0 } },
    },
    {
      // The older pages check for updates at another address, with other field names.
      method: 'GET',
      path: '/nostrel/publish/checkappupdate',
      answer({ origin }) {
        if (!updates.offer) return { body: { errNo: 0, data: { taskId: '', apkUrl: '', md5: '' } } };
        const { forceUpdate: forceUp, content: tipContent } = { ...DEFAULT_OFFER, ...updates.offer };
        const apkUrl = updates.offer.url ?? origin + INSTALLER_PATH;
        return { body: { errNo: 0, data: { taskId: 43, md5: '', apkUrl, forceUp, tipContent } } };
      },
    },
    { method: 'GET', path: '/nostrel/publish/updatereport', answer: () => ({ body: { errNo: 0 } }) },
    {
      method: 'GET',
      path: INSTALLER_PATH,
      answer: request => answerFile(updates.installer, request, updates.fileFaults),
    },
    {
      method: 'GET',
      path: `${INSTALLER_PATH}.sig`,
      answer: () => (updates.signature ? { body: updates.signature } : { status: 404 }),
    },
  ],
  control(change) {
    Object.assign(updates, change);
  },
};
