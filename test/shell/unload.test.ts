import { expect, test } from 'vitest';
import { startRealShell } from '../support/real-shell';

test.each<[string, [name: string, value: string][]]>([
  ['still fires', []],
  ['no longer fires', [['enable-features', 'DeprecateUnload']]],
])('pages and their frames hear "unload" once in a browser that %s it', async (_, switches) => {
  await using real = await startRealShell(undefined, switches);
  const { page } = real.shell.windows.create();
  const listens = `<body onunload="hear(event, 'attribute')"><script>
    const hear = ({ type }, how) => localStorage.heard += ' ' + type + ' ' + how;
    const removed = event => hear(event, 'removed');
    addEventListener('unload', removed);
    removeEventListener('unload', removed);
    addEventListener('unload', event => hear(event, 'listener'));
    addEventListener('pagehide', event => hear(event, 'listener'));
    const before = onunload;
    onunload = event => before(event) ?? hear(event, 'property');
  </script>`;
  await page.loadURL(real.page(`${listens}<iframe src="${real.page(listens)}"></iframe>`));
  await page.executeJavaScript(`localStorage.heard = ''`);
  await page.loadURL(real.page('next'));
  const once = ' pagehide listener unload listener unload attribute unload property';
  expect(await page.executeJavaScript('localStorage.heard')).toBe(once + once);
});
