import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { SchemeStream, Schemes } from '../../shell/types';
import { PC_SCHEMES } from '../../vocabulary';
import { findBraskFile } from './brask';
import { ContainerProtocol } from './container-protocol';
import { ProtocolConvert } from './protocol-convert';
import { ProtocolManager } from './protocol-manager';
import { findApplicationFile, ProtocolService } from './protocol-service';

let root: string;

beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'schemes-'));
  for (const file of [
    'static/update/index.html',
    'config/appConfig/runtime.json',
    'Courseware/app/p/a b.css',
    'Courseware/data/d.js',
    'secret',
  ]) {
    await mkdir(join(root, file, '..'), { recursive: true });
    await writeFile(join(root, file), file);
  }
});
afterAll(() => rm(root, { recursive: true }));

test.each([
  ['vedozeroz://static/update/index.html', 'static/update/index.html'],
  ['vedozeroz://static/update/index.html?v=2#/', 'static/update/index.html'],
  ['qelwasm://static/update/index.html#/room?x=1', 'static/update/index.html'],
  ['vedozeroz://static/../../etc/passwd', null],
  ['vedozeroz://static/%2e%2e/%2e%2e/etc/passwd', null],
  ['vedozeroz://static/none.html', null],
  ['vedozeroz://config/appConfig/runtime.json', null],
  ['vedozeroz://static/../config/appConfig/runtime.json', null],
  ['vedozeroz://static/%2e%2e/config/appConfig/runtime.json', null],
])('%s is the application file %s', (url, file) => {
  expect(findApplicationFile(root, url)).toEqual(file && { path: join(root, file) });
});

test.each([
  ['brask://x/y/courseware_local_app/p/a%20b.css?t=1', 'Courseware/app/p/a b.css'],
  ['brask://courseware_local_app/courseware_local_app//p/a b.css', 'Courseware/app/p/a b.css'],
  ['brask://x/courseware_local_data/d.js', 'Courseware/data/d.js'],
  ['brask://x/courseware_local_data/../../secret', null],
  ['brask://x/courseware_local_data/../app/p/a b.css', null],
  ['brask://x/cocos_local_resource/a', null],
  ['brask://x/secret', null],
])('%s is the downloaded file %s', (url, file) => {
  expect(findBraskFile(root, url)).toBe(file && join(root, file));
});

class FakeSchemes {
  readonly handlers = new Map<string, (url: string) => unknown>();
  isHandled = (scheme: string) => this.handlers.has(scheme);
  handleFile = (scheme: string, handler: (url: string) => unknown) => this.handlers.set(scheme, handler);
  handleStream = this.handleFile;
  asSchemes = () => this as unknown as Schemes;
}

test('a scheme can have only one handler, whose headers override the default ones', async () => {
  const schemes = new FakeSchemes();
  const service = new ProtocolService(schemes.asSchemes(), root);
  const headers = { 'Cache-Control': 'no-store', 'Content-Type': 'text/css' };
  service.interceptCustomStreamProtocol('preloadcached', async () => ({ headers, data: Readable.from([]) }));
  const answer = (await schemes.handlers.get('preloadcached')!('')) as SchemeStream;
  expect(answer.headers).toMatchObject({ ...headers, 'Access-Control-Allow-Origin': '*' });
  expect(() => service.interceptCustomFileProtocol('preloadcached')).toThrow(
    'schema: preloadcached 已注册过，请修改协议名称',
  );
});

test("schemes of added code come after the client's own, whenever they are declared", async () => {
  const registerPrivileged = vi.fn<Schemes['registerPrivileged']>();
  const service = new ProtocolService({ registerPrivileged } as unknown as Schemes, root);
  await service.init([{ scheme: 'early', privileges: {} }]);
  await service.init(PC_SCHEMES);
  await service.init([{ scheme: 'late', privileges: {} }]);
  const declaredSchemes = registerPrivileged.mock.lastCall![0].map(({ scheme }) => scheme);
  expect(declaredSchemes).toEqual([...PC_SCHEMES.map(({ scheme }) => scheme), 'early', 'late']);
});

test("the schemes of the client's pages are registered even if another scheme fails", () => {
  const schemes = new FakeSchemes();
  const failToRegister = () => {
    throw new Error('taken');
  };
  new ProtocolManager(new ProtocolService(schemes.asSchemes(), root), [failToRegister])._whenAppReady();
  expect([...schemes.handlers.keys()]).toEqual(['vedozeroz', 'qelwasm']);
});

function startClass(switchValue: unknown, isWindows = false) {
  const report = vi.fn();
  let requestFile: (url: string) => { path: string } = () => ({ path: '' });
  const protocol = new ContainerProtocol({
    convert: new ProtocolConvert(isWindows),
    readSwitch: () => switchValue,
    report,
    intercept: (_, handler) => {
      requestFile = handler;
    },
  });
  protocol._initProtocol();
  protocol._bootstrap();
  return { protocol, report, requestFile: (url: string) => requestFile(url) };
}

const params = {
  rootPath: '/a/b c',
  resourceUrl: 'file:///a/x',
  bundleUrl: '',
  resourcePath: 'https://h/x',
  id: 1,
};

test.each([
  [0, { rootPath: 'file:///a/b%20c', resourceUrl: 'file:///a/x' }],
  [1, { rootPath: 'qelliveprotocol:///a/b c', resourceUrl: 'qelliveprotocol:///a/x' }],
])('containers get their paths as the addresses that the gray switch (%s) selects', (switchValue, paths) => {
  const { protocol } = startClass(switchValue);
  expect(protocol._containerParamsFormat(params)).toEqual({
    ...params,
    isCloseFileProtocol: switchValue,
    ...paths,
  });
  expect(protocol._queryContainerUrl('https://h/a', 3)).toEqual({ url: 'https://h/a', query: {} });
  expect(protocol._queryContainerUrl('/a/b.html', 0)).toEqual({ url: '/a/b.html', query: {} });
  expect(protocol._queryContainerUrl('/a/b.html', 3)).toEqual({
    url: switchValue ? 'qelliveprotocol://a/b.html' : '/a/b.html',
    query: { isCloseFileProtocol: switchValue },
  });
});

test('missing container files are reported, and so are the figures of each class at its end', async () => {
  const { protocol, report, requestFile } = startClass(1, process.platform === 'win32');
  protocol._stop();
  expect(report).not.toHaveBeenCalled();

  const { url } = protocol._queryContainerUrl(join(root, 'secret'), 3);
  expect(requestFile(`${url}?a=1`)).toEqual({ path: join(root, 'secret') });
  for (const name of ['none.js', 'none.woff2', 'none.js.map']) requestFile(url.replace('secret', name));
  await vi.waitFor(() => expect(report).toHaveBeenCalledTimes(1));
  expect(report).toHaveBeenCalledWith({
    point: 'con_protocol_switch',
    error: 1,
    respurl: join(root, 'none.js'),
    reqsurl: url.replace('secret', 'none.js'),
  });
  protocol._stop();
  expect(report).toHaveBeenLastCalledWith({
    point: 'con_protocol_switch',
    error: 0,
    query_root_count: 1,
    resp_succ_count: 1,
  });
});
