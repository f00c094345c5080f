import { expect, test } from 'vitest';
import { newFolder, startRealShell } from '../support/real-shell';

const url = 'https://service.test/';
const session = { url, name: 'session', value: 'mine', expirationDate: Date.now() / 1000 + 1000 };

test.each(['killed', 'closed'])('a sign-in outlives a browser that is %s a moment later', async end => {
  const folder = newFolder();
  await using first = await startRealShell(folder);
  const { cookies } = first.shell.network;
  await cookies.set(session);
  if (end === 'closed') await first.engine.close();
  else {
    await cookies.flush();
    const gone = new Promise(resolve => first.engine.onGone(resolve));
    first.engine.kill();
    await gone;
  }
  await using next = await startRealShell(folder);
  expect(await next.shell.network.cookies.get({ url })).toMatchObject([{ name: 'session', value: 'mine' }]);
});
