import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { TaskWorker } from '../../src/base/tools/task-worker';
import type { Tasks } from '../../src/monitoring/child';
import { startTaskThread } from '../../src/monitoring/system/task-thread';
import { BUILT_CLIENT } from '../support/built-client';

test('the built task thread finds its packages, and is started again after it has ended', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'thread-'));
  const thread = new TaskWorker<Tasks>(() => startTaskThread(join(BUILT_CLIENT, 'child/monitoring.js')));
  const [device, adapters] = await Promise.all([thread.run('device'), thread.run('graphicsAdapters')]);
  expect(device).toHaveProperty('manufacturer');
  expect(adapters).toBeInstanceOf(Array);

  const lostRun = thread.run('networkInterfaces');
  thread.end();
  await expect(lostRun).rejects.toThrow('ended');
  const mp4Path = join(folder, 'video.mp4');
  await thread.run('remux', {
    webm: join(import.meta.dirname, '../../src/monitoring/uploads/fixtures/recording.webm'),
    mp4: mp4Path,
  });
  expect((await readFile(mp4Path)).subarray(4, 8).toString()).toBe('ftyp');
  thread.end();
  await rm(folder, { recursive: true });
});
