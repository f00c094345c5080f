import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { cpSync, existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PATIENCE } from '../../../driver/patience';
import { peer as lessonPeer } from '../../../service/peers/downloaded-lessons';
import { peer as packagePeer, setFaults } from '../../../service/peers/package-files';
import { Service } from '../../../service/server';
import { waitForLine } from '../../../test/support/wait-for-line';
import { bundle } from '../../downloads/testing';
import { ILectureDownloadListStatus, type OfflineLectureRecord } from '../../vocabulary';
import { decodeM3u8, getTsList } from './playlists';

// Loads nothing, but tells `vitest related` that this test depends on the program, which runs in its own process.
import.meta.glob('../../../test/support/busy-lesson.ts');

const ROUNDS = Number(process.env.KILL_ROUNDS ?? 6);
const service = new Service([lessonPeer, packagePeer]);
const root = mkdtempSync(join(tmpdir(), 'velmora-kill-lessons-'));
const sizes = new Map<string, number>();

beforeAll(async () => {
  await service.start();
  cpSync('config', join(root, 'config'), { recursive: true });
  bundle('src/downloads/child.ts', join(root, 'child/downloads.js'));
  bundle('test/support/busy-lesson.ts', join(root, 'busy.mjs'));
  const filmFolder = 'service/offline/film';
  for (const name of readdirSync(filmFolder)) {
    sizes.set(name.replace('.mpegts', '.ts'), statSync(join(filmFolder, name)).size);
  }
});
afterAll(async () => {
  await service.close();
  rmSync(root, { recursive: true, force: true, maxRetries: 5, retryDelay: 100 });
});

/** What the killed client has stored, as its next start finds it. */
function readStoredLesson(): OfflineLectureRecord | undefined {
  const storePath = readdirSync(root, { recursive: true, encoding: 'utf8' }).find(
    path => path.endsWith('config.json') && !path.startsWith('config'),
  );
  return (
    storePath && JSON.parse(readFileSync(join(root, storePath), 'utf8')).OFFLINE_CACHE_DATA?.['7']?.lesson
  );
}

test('a lesson that is stored as downloaded is complete, whenever the client was killed', {
  timeout: (20_000 + ROUNDS * 5000) * PATIENCE,
}, async () => {
  setFaults({ '*': { speed: 400_000 } });
  let finishedCount = 0;
  for (let round = 0; round < ROUNDS; round++) {
    const client = spawn(process.execPath, [join(root, 'busy.mjs'), `${service.origin}/films/1.m3u8`], {
      env: { ...process.env, VELMORA_APP_ROOT: root, HOME: root, APPDATA: root, XDG_CONFIG_HOME: root },
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    const whenEnded = once(client, 'exit');
    const isLast = round === ROUNDS - 1;
    await waitForLine(client.stdout, isLast ? 'whole' : 'ready');
    if (!isLast) await sleep(Math.random() * 1500);
    client.kill('SIGKILL');
    expect((await whenEnded)[1]).toBe('SIGKILL');

    const lesson = readStoredLesson();
    // Without its playlist the next start doesn't count it as downloaded.
    if (lesson?.status !== ILectureDownloadListStatus.FINISH || !existsSync(lesson.path!)) continue;
    finishedCount += 1;
    const content = readFileSync(lesson.path!, 'utf8');
    const segments = getTsList(decodeM3u8({ content, filename: 'x' }));
    expect(segments).toHaveLength(7);
    for (const name of segments) {
      expect(statSync(join(dirname(lesson.path!), name)).size).toBe(sizes.get(name));
    }
  }
  expect(finishedCount).toBeGreaterThan(0);
});
