/** What the bridge scripts of classroom pages do in the same way. */
import type { LocalCommonData } from '../../../base/class-data/local-common-data';
import type { ProxiedForm } from '../../../vocabulary/contracts/second-generation';
import type { EV2Client } from './ev2-client';

/** A page without all of its host object is still a page: what is in place stays, and the console tells. */
export async function mount(tag: string, install: () => unknown): Promise<void> {
  try {
    console.log(tag, location.href);
    await install();
  } catch (error) {
    console.error(`${tag}挂载出错`, String(error));
  }
}

/** Pages know the way to the service by either spelling. */
export function httpEntries({ invokeMethod }: EV2Client) {
  const httpRequest = (options: ProxiedForm) => invokeMethod.httpRequst(options);
  return { httpRequest, httpRequst: httpRequest };
}

export async function tellRuntimeConfig({ invokeMethod }: EV2Client, common: LocalCommonData): Promise<void> {
  const { data } = await invokeMethod.getAppInfo();
  common.setRunTimeConfig(data);
}
