import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { EngineSession } from '../engine/session';
import { ShellError } from '../tools/errors';
import { rm } from '../tools/held-files';
import type { OpenSessions } from './open-sessions';

const RESOLVER_PAGE_URL = 'chrome://net-internals/#dns';
const MAX_ATTACH_ATTEMPTS = 100;

export async function clearHttpCache(sessions: OpenSessions): Promise<void> {
  const session = sessions.ofAnyPage();
  if (!session) throw new ShellError('closed', 'the cache can be cleared while a window is open');
  await session.send('Network.clearBrowserCache');
}

/** Clears the engine's DNS cache, which can only be done from its own diagnosis page. */
export async function clearResolverCache(browser: EngineSession, sessions: OpenSessions): Promise<void> {
  const { targetId } = await browser.send('Target.createTarget', { url: RESOLVER_PAGE_URL, hidden: true });
  try {
    const session = await waitForSession(targetId, sessions);
    await session.send('Runtime.evaluate', { expression: "chrome.send('clearHostResolverCache')" });
  } finally {
    await browser.send('Target.closeTarget', { targetId }).catch(() => {});
  }
}

async function waitForSession(targetId: string, sessions: OpenSessions): Promise<EngineSession> {
  for (let attempt = 0; attempt < MAX_ATTACH_ATTEMPTS; attempt += 1) {
    const session = sessions.ofFrame(targetId);
    if (session) return session;
    await delay(10);
  }
  throw new ShellError('timeout', 'the engine did not open its diagnosis page');
}

/** Removes the compiled scripts; the engine makes the folder anew. */
export async function removeCodeCache(cacheFolder: string): Promise<void> {
  const folder = join(cacheFolder, 'Default', 'Code Cache');
  const entries = await readdir(folder).catch(() => []);
  await Promise.all(entries.map(entry => rm(join(folder, entry), { recursive: true, force: true })));
}
