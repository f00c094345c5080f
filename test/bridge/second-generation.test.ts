/** The host object of classroom pages in a real window with real views. */
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { peer as bridgePeer } from '../../service/peers/bridge';
import { peer as reportsPeer } from '../../service/peers/monitoring';
import { Service } from '../../service/server';
import type { Page } from '../../src/shell/types';
import { prepareShell } from '../support/client-shell';

const MONITORING = fileURLToPath(new URL('../../build/app/child/monitoring.js', import.meta.url));

let service: Service;
let shell: Awaited<ReturnType<typeof prepareShell>>;
let page: Page;

async function bundled(name: string): Promise<string> {
  const { outputFiles } = await build({
    entryPoints: [`src/bridge/scripts/${name}.ts`],
    bundle: true,
    format: 'iife',
    target: 'chrome100',
    write: false,
  });
  return outputFiles[0]!.text;
}

beforeAll(async () => {
  service = await new Service([bridgePeer, reportsPeer]).start();
  const scripts = ['bw', 'bv', 'parentbv', 'client-ui'];
  const texts = await Promise.all(scripts.map(bundled));
  shell = await prepareShell({
    service: service.origin,
    files: {
      ...Object.fromEntries(scripts.map((name, index) => [`bridge-scripts/${name}.js`, texts[index]!])),
      // Slow work has a process of its own, which needs its packages beside it.
      'child/monitoring.js': `import ${JSON.stringify(MONITORING)};`,
    },
  });
  const { studentAppConfig } = await import('../../src/config');
  const { protocolManager } = await import('../../src/network');
  const { userSettingManager } = await import('../../src/base/files/user-settings');
  const { appState, STATE } = await import('../../src/base/store/state-hub');
  const { ipcInit } = await import('../../src/bridge/main/start');
  const { v2ActionManager } = await import('../../src/bridge/main/room/room-channels');
  const { MainWindow } = await import('../../src/classroom/rooms/main-window');
  studentAppConfig._bootstrap();
  await userSettingManager.initialize();
  appState.setState(STATE.APP.QEL_SYS_INFO, { systemVersionCode: '10', systemTypeName: 'test' });
  ipcInit();
  await protocolManager._bootstrap();
  await shell.application.start();
  protocolManager._whenAppReady();

  v2ActionManager._bootstrap();
  const room = new MainWindow();
  room.createWindow({ show: true });
  v2ActionManager._setMainWindow(room);
  page = room.currentWindow!.page;
  await room.loadURL(`${service.origin}/bridge-page`);
});

afterAll(async () => {
  await shell?.end();
  await service?.close();
});

test('every method answers as the contract says', async () => {
  const { calls, differences } = await page.executeJavaScript('callAll()');
  expect(differences.join('\n')).toBe('');
  expect(calls).toBeGreaterThan(90);
});
