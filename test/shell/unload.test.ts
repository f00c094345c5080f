import { expect, test } from 'vitest';
import { startRealShell } from '../support/real-shell';

test.each([
  ['that fires it', ''],
  ['that no longer fires it', 'DeprecateUnload'],
  ['that tells no frame of its removal', 'OmitSubframeDetachmentEventsOnRemoval'],
])('a closed page and the frame in it hear "unload" once in a browser %s', async (_, feature) => {
  await using real = await startRealShell(undefined, [['enable-features', feature]]);
  const { windows } = real.shell;
  const [{ page }, { page: witness }] = [windows.create(), windows.create()];
  const listeningHtml = `<body onunload="hear(event, 'attribute')"><script>
    const hear = ({ type }, how) => localStorage.heard += ' ' + type + ' ' + how;
    const removed = event => hear(event, 'removed');
    addEventListener('unload', removed);
    removeEventListener('unload', removed);
    addEventListener('unload', event => hear(event, 'listener'));
    const hide = event => {
      removeEventListener('pagehide', hide);
      hear(event, 'listener');
    };
    addEventListener('pagehide', hide);
    const before = onunload;
    onunload = event => before(event) ?? hear(event, 'property');
  </script>`;
  await witness.loadURL(real.servePage('<script>localStorage.heard = ""</script>'));
  await page.loadURL(
    real.servePage(`${listeningHtml}<iframe src="${real.servePage(listeningHtml)}"></iframe>`),
  );
  page.window!.destroy();
  const eventsOnce = ' pagehide listener unload listener unload attribute unload property';
  await expect.poll(() => witness.executeJavaScript('localStorage.heard')).toBe(eventsOnce + eventsOnce);
});
