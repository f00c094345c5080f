import { createHash, generateKeyPairSync } from 'node:crypto';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { createZip } from '../../../scripts/zip';
import type { FileFaults } from '../../../service/file-faults';
import { addPackageFile, peer, setFaults } from '../../../service/peers/package-files';
import { Service } from '../../../service/server';
import { checkArchive, writeArchive } from '../../base/files/resource-archive';
import { publicKeyOf, signManifest } from '../signature';
import { type Manifest, resourcePaths } from './resources';
import { type HotUpdateChildMessage, HotUpdateWorker } from './worker';

const service = new Service([peer]);
const CONFIG = { appName: 'Small', appVersion: '6.7.0', appVersionCode: 273, keys: { a: 1 } };
let secureOrigin: string;
let folder: string;
let paths: ReturnType<typeof resourcePaths>;

beforeAll(async () => {
  await service.start();
  secureOrigin = await service.openHost('secure', 0, true);
});
afterAll(() => service.close());

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'velmora-worker-'));
  paths = resourcePaths(folder);
  mkdirSync(dirname(paths.config), { recursive: true });
  writeFileSync(paths.config, JSON.stringify(CONFIG));
  writeFileSync(paths.archive, await createArchive('old'));
});
afterEach(() => {
  setFaults({});
  rmSync(folder, { recursive: true });
});

async function createArchive(text: string): Promise<Buffer> {
  const path = join(folder, 'packed');
  writeFileSync(join(folder, 'main.js'), text);
  await writeArchive(path, folder, ['main.js']);
  const archive = readFileSync(path);
  for (const leftover of [path, join(folder, 'main.js')]) rmSync(leftover);
  return archive;
}

interface BundleParts {
  archive?: Buffer;
  manifest?: object;
  sign?(manifest: Manifest): Manifest;
  otherFiles?: Record<string, string>;
}

async function createBundle({
  archive,
  manifest,
  sign = it => it,
  otherFiles,
}: BundleParts): Promise<Buffer> {
  const newArchive = await createArchive('new');
  const header = newArchive.subarray(4, 4 + newArchive.readUInt32LE());
  const [md5, sha256] = ['md5', 'sha256'].map(kind => createHash(kind).update(header).digest('hex'));
  const completeManifest = { md5: md5!, sha256, appVersionCode: 274, appVersion: '6.8.0', ...manifest };
  return createZip({
    'updateDir/asar': archive ?? newArchive,
    'updateDir/update.json': JSON.stringify(sign(completeManifest)),
    ...otherFiles,
  });
}

async function update(
  bundle: BundleParts,
  { isWindows = false, faults = {} as FileFaults, isHttp = false, trust = {} } = {},
) {
  const { path } = addPackageFile('update-274.zip', await createBundle(bundle));
  setFaults({ '*': faults });
  const messages: HotUpdateChildMessage[] = [];
  const url = (isHttp ? service.origin : secureOrigin) + path;
  const sendResult = async (message: HotUpdateChildMessage) => void messages.push(message);
  await new HotUpdateWorker({ url, folder, isWindows, trust, sendResult }).run();
  expect(messages).toHaveLength(1);
  return { ...messages[0]!, result: JSON.parse(readFileSync(paths.result, 'utf8')) };
}

const readPackedText = (archive: string) => {
  checkArchive(archive);
  return readFileSync(archive, 'utf8').slice(-3);
};

test('a bundle replaces the archive, and the configuration gets its version number', async () => {
  const { isSuccess, loggerList, result } = await update({});
  expect(isSuccess).toBe(true);
  expect(result).toEqual({ isSuccess: true, appVersionCode: 274, fileName: 'update-274.zip' });
  expect(loggerList.at(-1)!.text).toContain('更新结果为：success');
  expect(readPackedText(paths.archive)).toBe('new');
  const config = { ...CONFIG, appVersion: '6.8.0', appVersionCode: 274 };
  expect(readFileSync(paths.config, 'utf8')).toBe(JSON.stringify(config, null, 3));
  expect(readdirSync(folder).sort()).toEqual(['app.asar', 'app.asar.unpacked', 'arun.log', 'result.json']);
});

test('half a bundle of another user, which can not be written to, is replaced', async () => {
  // A folder stands for it, because nobody can keep root from writing to a file.
  mkdirSync(paths.bundle);
  expect(await update({})).toMatchObject({ isSuccess: true });
});

test('on Windows a bundle is only staged, with or without a version number', async () => {
  const { isSuccess } = await update({ manifest: { appVersionCode: undefined } }, { isWindows: true });
  expect(isSuccess).toBe(true);
  expect(readPackedText(join(paths.staged, 'asar'))).toBe('new');
  expect(readPackedText(paths.archive)).toBe('old');
});

const createDamagedArchive = async () => {
  const archive = await createArchive('new');
  return archive.fill('x', archive.length - 1);
};

test.each<
  [
    what: string,
    code: string,
    bundle: () => Promise<BundleParts> | BundleParts,
    options?: Parameters<typeof update>[1],
  ]
>([
  ['an http address', 'downloadError', () => ({}), { isHttp: true }],
  ['a connection that breaks off', 'downloadError', () => ({}), { faults: { cutAfter: 100 } }],
  ['a missing bundle', 'unZipError', () => ({}), { faults: { status: 404 } }],
  ['a missing bundle with the status of a success', 'unZipError', () => ({}), { faults: { notZip: true } }],
  ['a wrong digest', 'diffError', () => ({ manifest: { md5: '0' } })],
  ['a damaged file in the archive', 'diffError', async () => ({ archive: await createDamagedArchive() })],
  [
    'a truncated archive',
    'diffError',
    async () => ({ archive: (await createArchive('new')).subarray(0, -1) }),
  ],
  ['a missing version number', 'updateJsonError', () => ({ manifest: { appVersionCode: undefined } })],
])('%s leaves the client as it was', async (what, code, bundle, options) => {
  const { isSuccess, msg, result } = await update(await bundle(), options);
  expect([isSuccess, msg, result.isSuccess, result.msg]).toEqual([false, code, false, code]);
  expect(Boolean(result.isMissing)).toBe(what.startsWith('a missing bundle'));
  expect(readPackedText(paths.archive)).toBe('old');
  expect(JSON.parse(readFileSync(paths.config, 'utf8'))).toEqual(CONFIG);
  expect(existsSync(paths.bundle)).toBe(false);
});

const createKey = () => generateKeyPairSync('ed25519').privateKey;
const ownKey = createKey();

test.each<[which: string, expectedArchive: string, sign: (manifest: Manifest) => Manifest]>([
  ['a signed bundle', 'new', manifest => signManifest(manifest, ownKey)],
  ['an unsigned bundle', 'old', manifest => manifest],
  ['a bundle signed with another key', 'old', manifest => signManifest(manifest, createKey())],
  [
    'a bundle with the signature of another one',
    'old',
    manifest => signManifest({ ...manifest, sha256: '0' }, ownKey),
  ],
  [
    'a bundle with a changed version number',
    'old',
    manifest => ({ ...signManifest(manifest, ownKey), appVersionCode: 275 }),
  ],
  [
    'a signed bundle of the same version',
    'old',
    manifest => signManifest({ ...manifest, appVersionCode: 273 }, ownKey),
  ],
])('after %s, a client with a public key has the %s archive', async (_which, expectedArchive, sign) => {
  const trust = { key: publicKeyOf(ownKey), appVersionCode: CONFIG.appVersionCode };
  expect((await update({ sign }, { trust })).msg).toBe(expectedArchive === 'old' ? 'diffError' : undefined);
  expect(readPackedText(paths.archive)).toBe(expectedArchive);
});

test('the result for a bundle with a wrong digest contains the version number of the bundle', async () => {
  const { result } = await update({ manifest: { md5: '0' } });
  expect(result).toMatchObject({ msg: 'diffError', appVersionCode: 274 });
});

test('files outside of the update folder of a bundle are not installed', async () => {
  await update({ otherFiles: { 'app.asar': 'hostile', 'bytecode.exe': 'hostile' } });
  expect(readPackedText(paths.archive)).toBe('new');
  expect(existsSync(paths.helper)).toBe(false);
});

test('the version number stays the same if the archive cannot be replaced', async () => {
  rmSync(paths.archive);
  mkdirSync(join(paths.archive, 'in the way'), { recursive: true });
  expect(await update({})).toMatchObject({ msg: 'replaceError' });
  expect(JSON.parse(readFileSync(paths.config, 'utf8'))).toEqual(CONFIG);
});

test('the old archive stays in place if the configuration cannot be read', async () => {
  writeFileSync(paths.config, '{"appName":');
  expect(await update({})).toMatchObject({ msg: 'runtimeError' });
  expect(readPackedText(paths.archive)).toBe('old');
});
