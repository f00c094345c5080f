/** A family's computer: the client is installed, and keeps itself current. */
import { strict as assert } from 'node:assert';
import { generateKeyPairSync } from 'node:crypto';
import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { type DrivenClient, waitFor } from '../../driver/client';
import { publishHotUpdate } from '../../service/peers/hot-update';
import { publicKeyOf } from '../../src/update/signature';
import { createUpdateBundle } from '../installed-client';
import { type Context, HOME_PAGE, type Step, waitForRequest } from './context';
import { Installation, type Version } from './installation';

const CHECK_PATH = '/oskalui/switch/hotupdate';
const OLDER_VERSION = { appVersion: '6.7.0', appVersionCode: 273 };
const NEWER_VERSION = { appVersion: '6.8.0', appVersionCode: 274 };
const DEAD_VERSION = { appVersion: '6.9.0', appVersionCode: 275 };

const { privateKey } = generateKeyPairSync('ed25519');
let computer: Installation;

export const installedSteps: Step[] = [
  ['an installed client starts, and fetches its next version', fetchNextVersion],
  ['the next start runs that version, and downloads no other', startNextVersion],
  ['the last version replaces a dead one, and refuses an unsigned one', recoverFromDeadVersion],
];

async function fetchNextVersion(context: Context) {
  const { service, env, photograph, homeFolder } = context;
  const config = JSON.parse(await readFile(env.VELMORA_RUNTIME_CONFIG!, 'utf8'));
  const folder = join(homeFolder, '妈妈的 computer');
  const keys = { ...config.keys, updates: publicKeyOf(privateKey) };
  computer = new Installation(folder, { ...config, keys });
  await computer.install(OLDER_VERSION);
  // The package.json of somebody who writes programs, in a folder above the client, must not change how it starts.
  await writeFile(join(folder, 'package.json'), JSON.stringify({ type: 'commonjs' }));
  publishHotUpdate(
    NEWER_VERSION.appVersionCode,
    await createUpdateBundle(await computer.copyBuiltClient(NEWER_VERSION), privateKey),
  );

  // With this variable the client makes its requests as it does with Node 26.
  const client = computer.start({ ...env, NODE_USE_ENV_PROXY: '1' });
  const { id } = await client.findPage(HOME_PAGE);
  await client.type(id, '[name=tel]', '13800138009');
  await client.type(id, '[name=code]', '2468');
  await client.click(id, 'form .button');
  await waitForRequest(service, CHECK_PATH, ({ body }) => body.includes('vc=273'));
  await untilUpdated();
  const { isSuccess, msg } = JSON.parse(await readFile(computer.paths.result, 'utf8'));
  assert.deepEqual({ isSuccess, msg }, { isSuccess: true, msg: undefined });
  await untilVersionShown(client, OLDER_VERSION);
  await photograph('installed', client);
  await client.quit();
}

const untilUpdated = () =>
  waitFor('the result of the update', 30_000, async () => existsSync(computer.paths.result));

/** Waits for the new archive: on Windows a helper puts it in place after the client has quit. */
const untilInPlace = () =>
  waitFor('the new archive in its place', 10_000, async () => !existsSync(computer.paths.staged));

async function startNextVersion({ service, env, photograph }: Context) {
  await untilInPlace();
  const client = computer.start(env);
  await waitForRequest(service, CHECK_PATH, ({ body }) => body.includes('vc=274'));
  await untilVersionShown(client, NEWER_VERSION);
  await photograph('installed-next', client);
  await client.quit();
  const downloads = service.requests.filter(({ path }) => path.endsWith('/update-274.zip'));
  assert.equal(downloads.length, 1);
}

async function recoverFromDeadVersion({ env, photograph }: Context) {
  const deadAppRoot = await computer.copyBuiltClient(DEAD_VERSION);
  for (const name of ['main.js', 'driven.js']) await writeFile(join(deadAppRoot, name), 'process.exit(1)');
  publishHotUpdate(DEAD_VERSION.appVersionCode, await createUpdateBundle(deadAppRoot, privateKey));
  const updatingClient = computer.start(env);
  await untilUpdated();
  await updatingClient.quit();
  await untilInPlace();
  for (const _inVain of [1, 2]) assert.equal(await computer.start(env).whenEnded, 1);
  publishHotUpdate(DEAD_VERSION.appVersionCode + 1, await createUpdateBundle(deadAppRoot));
  const client = computer.start(env);
  // On a slow computer, the first version may have run long enough to be trusted more than the next one.
  await untilVersionShown(client, NEWER_VERSION, OLDER_VERSION);
  await photograph('installed-again', client);
  await waitFor('the refusal of the unsigned version', 30_000, async () =>
    (await readFile(computer.paths.result, 'utf8').catch(() => '')).includes('diffError'),
  );
  await client.quit();
}

/** Waits until the home page shows one of these versions. */
async function untilVersionShown(client: DrivenClient, ...versions: Version[]): Promise<void> {
  const { id } = await client.findPage(HOME_PAGE);
  const numbers = versions.map(({ appVersion }) => appVersion).join('|');
  await client.until(id, `/版本 (${numbers})/.test(document.body.innerText)`);
}
