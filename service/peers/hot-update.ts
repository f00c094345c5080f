/** Offers installed clients a newer version of their resources, over https. */
import type { Peer, Service } from '../server';
import { addPackageFile } from './package-files';

const HOST_NAME = 'secure';

/** The newest version, which older clients are offered. The faults of its file are those in `package-files`. */
let newestBundle: { appVersionCode: number; path: string } | undefined;
let service: Service;

export function publishHotUpdate(appVersionCode: number, bundle: Buffer): void {
  newestBundle = { appVersionCode, path: addPackageFile(`update-${appVersionCode}.zip`, bundle).path };
}

export const peer: Peer = {
  name: 'hot-update',
  async start(startedService) {
    service = startedService;
    await startedService.openHost(HOST_NAME, 0, true);
    return () => {
      newestBundle = undefined;
    };
  },
  routes: [
    {
      method: 'POST',
      path: '/oskalui/switch/hotupdate',
      async answer(request) {
        const { vc } = await request.form();
        const isClientOlder = newestBundle && Number(vc) < newestBundle.appVersionCode;
        const updateInfo = { url: isClientOlder ? service.originOf(HOST_NAME) + newestBundle!.path : '' };
        return { body: { errNo: 0, data: { match: isClientOlder ? 1 : 0, updateInfo } } };
      },
    },
  ],
};
