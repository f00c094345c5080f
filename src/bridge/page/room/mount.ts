/** What the bridge scripts of classroom pages do in the same way. */
import type { LocalCommonData } from '../../../base/class-data/local-common-data';
import type { ProxiedForm } from '../../../vocabulary/contracts/second-generation';
import type { EV2Client } from './ev2-client';

/** Installs a page's host object. A failure is only logged, and the page keeps the members that are already in place. */
export async function mountHostObject(tag: string, install: () => unknown): Promise<void> {
  try {
    console.log(tag, location.href);
    await install();
  } catch (error) {
    console.error(`${tag}挂载出错`, String(error));
  }
}

/** The function for requests to the service, under both spellings that pages use. */
export function createHttpEntries({ invokeMethod }: EV2Client) {
  const httpRequest = (options: ProxiedForm) => invokeMethod.httpRequst(options);
  return { httpRequest, httpRequst: httpRequest };
}

export async function loadRuntimeConfig({ invokeMethod }: EV2Client, common: LocalCommonData): Promise<void> {
  const { data } = await invokeMethod.getAppInfo();
  common.setRunTimeConfig(data);
}
