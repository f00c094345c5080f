import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { CookieStore } from '../../src/shell/network/cookie-store';
import { createFolder, startRealShell } from '../support/real-shell';

const url = 'https://service.test/';
const sessionCookie = { url, name: 'session', value: 'mine', expirationDate: Date.now() / 1000 + 1000 };

test('a domain cookie applies to all hosts of the domain, a host cookie to one host; both can be removed', async () => {
  await using real = await startRealShell();
  const { cookies } = real.shell.network;
  await cookies.set({ url, name: 'all', value: '1', domain: 'service.test' });
  await cookies.set({ url, name: 'own', value: '1' });
  const listNames = async (address: string) =>
    (await cookies.get({ url: address })).map(({ name }) => name).toSorted();
  expect([await listNames(url), await listNames('https://class.service.test/')]).toEqual([
    ['all', 'own'],
    ['all'],
  ]);
  for (const name of ['all', 'own']) await cookies.remove(url, name);
  expect(await cookies.get({})).toEqual([]);
});

test.each(['killed', 'closed'])('a sign-in is kept if the browser is %s a moment later', async end => {
  const folder = createFolder();
  await using firstShell = await startRealShell(folder);
  const { cookies } = firstShell.shell.network;
  await cookies.set(sessionCookie);
  if (end === 'closed') await firstShell.engine.close();
  else {
    await cookies.flush();
    const whenGone = new Promise(resolve => firstShell.engine.onGone(resolve));
    firstShell.engine.kill();
    await whenGone;
  }
  await using nextShell = await startRealShell(folder);
  expect(await nextShell.shell.network.cookies.get({ url })).toMatchObject([
    { name: 'session', value: 'mine' },
  ]);
});

test("cookies that came by plain http in the service's name are deleted when the browser starts", async () => {
  await using real = await startRealShell();
  real.shell.network.setOwnPages({ includes: address => address.startsWith(url), domains: () => [] });
  const { cookies } = real.shell.network as unknown as { cookies: CookieStore };
  const plantedUrl = 'http://service.test/';
  const urls = { own: url, planted: plantedUrl, '': plantedUrl, partner: 'http://partner.test/' };
  for (const [name, address] of Object.entries(urls)) await cookies.set({ url: address, name, value: '1' });
  cookies.attach(real.engine.browser);
  const listNames = async () => (await cookies.get({})).map(({ name }) => name).toSorted();
  await expect.poll(listNames).toEqual(['own', 'partner']);
});

test('the settings of the browser are written for its first start only', async () => {
  const folder = createFolder();
  await using firstShell = await startRealShell(folder);
  await firstShell.engine.close();
  // Makes a write fail.
  for (const name of ['Default/Preferences.new', 'Local State.new'])
    mkdirSync(join(firstShell.shell.application.profileFolder, name));
  await using nextShell = await startRealShell(folder);
  expect(nextShell.engine.pid).toBeGreaterThan(0);
});

test('pages of the service may store data even where third-party cookies are blocked', async () => {
  // Private windows always block them, as some administrators do.
  await using real = await startRealShell(createFolder(), [['incognito', '']]);
  const { page } = real.shell.windows.create();
  await page.loadURL(real.servePage("<script>localStorage.name = '子涵'</script>"));
  expect(await page.executeJavaScript('localStorage.name')).toBe('子涵');
});
