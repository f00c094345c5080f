/** Offers installed clients a newer version of their resources, over https. */
import type { Peer, Service } from '../server';
import { addPackageFile } from './package-files';

const HOST = 'secure';

/** The newest version; clients of an older one are offered it. How its file fails is up to `package-files`. */
let newest: { appVersionCode: number; path: string } | undefined;
let service: Service;

export function publishHotUpdate(appVersionCode: number, bundle: Buffer): void {
  newest = { appVersionCode, path: addPackageFile(`update-${appVersionCode}.zip`, bundle).path };
}

export const peer: Peer = {
  name: 'hot-update',
  async start(startedService) {
    service = startedService;
    await startedService.openHost(HOST, 0, true);
    return () => {
      newest = undefined;
    };
  },
  routes: [
    {
      method: 'POST',
      path: '/oskalui/switch/hotupdate',
      async answer(request) {
        const { vc } = await request.form();
        const isOlder = newest && Number(vc) < newest.appVersionCode;
        const updateInfo = { url: isOlder ? service.originOf(HOST) + newest!.path : '' };
        return { body: { errNo: 0, data: { match: isOlder ? 1 : 0, updateInfo } } };
      },
    },
  ],
};
