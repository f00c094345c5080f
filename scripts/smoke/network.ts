/**
 * The client asks the service for its switches, and stores the front-end modules that the service names. These steps
 * begin when a student who has signed in before has started the client again.
 */
import { strict as assert } from 'node:assert';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { waitFor } from '../../driver/client';
import { type Context, type Step, settingsFolderOf, waitForRequest } from './context';

export const networkSteps: Step[] = [
  ['the client has requested its switches at its start', checkSwitchRequests],
  ['front-end modules are on the disk', findModules],
  ["no request has the client's internal header", checkInternalHeaders],
];

async function checkSwitchRequests({ service }: Context) {
  await waitForRequest(service, '/oskalui/switch/match', ({ body }) => body.includes('pc_lorq_switch'));
  await waitForRequest(service, '/vantor/object/get', ({ body }) => body.includes('pcStudentGlobalConfig'));
}

async function findModules(context: Context) {
  const path = join(settingsFolderOf(context), 'preload/prefix.json');
  const listJson = await waitFor('the list of local modules', 15_000, () =>
    readFile(path, 'utf8').catch(() => undefined),
  );
  const { host, prefix_path, ...modules } = JSON.parse(listJson);
  const pagePaths = Object.values(modules as Record<string, { localRoutes: string[] }>).flatMap(
    ({ localRoutes }) => localRoutes,
  );
  assert(host && prefix_path && pagePaths.length > 0);
  for (const pagePath of pagePaths) await readFile(pagePath);
  return `${pagePaths.length} pages`;
}

async function checkInternalHeaders({ service }: Context) {
  const markedRequests = service.requests.filter(({ headers }) => 'm-cfbcgwb-qcvvzo-z2rks2' in headers);
  assert.deepEqual(
    markedRequests.map(({ path }) => path),
    [],
  );
  return `${service.requests.length} requests`;
}
