/** The desktop functions that need a running engine, and an engine behind a proxy. */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { pressKey } from '../../driver/input';
import { application, desktop, network, windows } from '../../src/shell';
import type { Page } from '../../src/shell/types';

const folder = mkdtempSync(join(tmpdir(), 'velmora-desktop-'));
const netLogPath = join(folder, 'netlog.json');
const proxiedUrls: string[] = [];
let proxy: Server;
let page: Page;

beforeAll(async () => {
  writeFileSync(join(folder, 'page.html'), '<!doctype html><title>own</title><input autofocus>');
  proxy = createServer((request, response) => {
    // The browser also sends requests of its own.
    if (request.url!.startsWith('http://127.0.0.1')) proxiedUrls.push(request.url!);
    response.writeHead(200, { 'content-type': 'text/html' }).end('<title>by proxy</title>');
  });
  await new Promise<void>(resolve => proxy.listen(0, '127.0.0.1', resolve));
  application.setPath('appData', folder);
  application.appendSwitch('proxy-server', `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  application.appendSwitch('proxy-bypass-list', '<-loopback>');
  application.appendSwitch('screen-info', '{1280x720}{0,720 800x600}');
  network.schemes.registerPrivileged([{ scheme: 'vedozeroz', privileges: {} }]);
  network.schemes.handleFile('vedozeroz', () => ({ path: join(folder, 'page.html') }));
  expect(network.startNetLog(netLogPath)).toBe(true);
  expect(network.setSecureDns('automatic', ['https://dns.test/dns-query'])).toBe(true);
  await application.start();
  page = windows.create().page;
});

afterAll(async () => {
  const exitSpy = vi.spyOn(process, 'exit').mockImplementation(() => undefined as never);
  application.quit();
  await vi.waitUntil(() => exitSpy.mock.calls.length > 0, { timeout: 20_000 });
  exitSpy.mockRestore();
  proxy.closeAllConnections();
  proxy.close();
  expect(JSON.parse(readFileSync(netLogPath, 'utf8'))).toHaveProperty('events');
  rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
});

test("web pages are loaded through the proxy, the client's own pages are not", async () => {
  proxiedUrls.length = 0;
  await page.loadURL('http://127.0.0.1:45999/a');
  expect([page.title, proxiedUrls]).toEqual(['by proxy', ['http://127.0.0.1:45999/a']]);
  await page.loadURL('vedozeroz://static/page.html');
  expect(page.title).toBe('own');
  expect(proxiedUrls).toHaveLength(1);
});

test('startNetLog and setSecureDns accept only the settings with which the engine has started', () => {
  expect(network.startNetLog(netLogPath)).toBe(true);
  expect(network.startNetLog(join(folder, 'other.json'))).toBe(false);
  expect(network.setSecureDns('automatic', ['https://dns.test/dns-query'])).toBe(true);
  expect(network.setSecureDns('off', [])).toBe(false);
});

test('a shortcut works while a page has the focus, until it is removed', async () => {
  await page.loadURL('vedozeroz://static/page.html');
  const onPress = vi.fn();
  const removeShortcut = desktop.registerShortcut('Ctrl+Shift+Z', onPress);
  await pressKey(page, 'z', 'control', 'shift');
  await pressKey(page, 'z', 'control');
  await vi.waitUntil(() => onPress.mock.calls.length > 0, { timeout: 20_000 });
  removeShortcut();
  await pressKey(page, 'z', 'control', 'shift');
  expect(await page.executeJavaScript('document.title')).toBe('own');
  expect(onPress).toHaveBeenCalledOnce();
});

test.skipIf(process.env.DISPLAY)('the primary display is found from a window on another one', async () => {
  const displayBefore = await desktop.getPrimaryDisplay();
  const { window } = page;
  window!.setBounds({ x: 100, y: 900 });
  await vi.waitUntil(() => page.executeJavaScript('screen.availTop > 0'), { timeout: 20_000 });
  expect(await desktop.getPrimaryDisplay()).toEqual(displayBefore);
  expect(displayBefore.size).toEqual({ width: 1280, height: 720 });
});

test('all processes of the client are measured', async () => {
  await application.metrics();
  const metrics = await application.metrics();
  expect(metrics.map(({ type }) => type)).toEqual(expect.arrayContaining(['Main', 'browser', 'renderer']));
  for (const { cpu, workingSetKB } of metrics) {
    expect(cpu).toBeGreaterThanOrEqual(0);
    expect(workingSetKB).toBeGreaterThan(1000);
  }
});

test('a trace is written', async () => {
  await desktop.startTracing(['toplevel']);
  const tracePath = await desktop.stopTracing(join(folder, 'trace.json'));
  expect(existsSync(tracePath)).toBe(true);
  expect(JSON.parse(readFileSync(tracePath, 'utf8')).traceEvents.length).toBeGreaterThan(0);
});
