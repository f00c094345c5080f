import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { PATIENCE } from '../../../driver/patience';
import { removeFolder } from '../../../test/support/remove-folder';
import { readTextSync } from '../../shell/tools/held-files';
import { connectBase } from '../upcalls';
import { LocalData } from './local-data';

vi.mock('../../shell/tools/held-files', { spy: true });

let folder: string;
let path: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'velmora-store-'));
  path = join(folder, 'user', 'config.json');
});
afterEach(() => {
  vi.restoreAllMocks();
  removeFolder(folder);
});

const readStoreFile = () => JSON.parse(readFileSync(path, 'utf8'));

test('stored values are still there after a restart', async () => {
  const store = new LocalData(path);
  store.set('uid', 7);
  await vi.waitFor(() => expect(readStoreFile()).toEqual({ uid: 7 }));
  store.set('uid', 8);
  store.set('appInfo', { name: '一' });
  store.flushSync();
  store.set('appInfo.name', '二');
  store.del('uid');
  store.flushSync();
  expect(new LocalData(path).toJSON()).toEqual({ appInfo: { name: '二' } });
});

test('frequent changes cause only a few disk writes, and the last value is saved', async () => {
  const store = new LocalData(path);
  const versions = new Set<number>();
  const start = performance.now();
  for (let value = 0; performance.now() < start + 300; value++) {
    store.set('value', value);
    await sleep(1);
    if (existsSync(path)) versions.add(statSync(path).mtimeMs);
  }
  // On a busy machine the last round may take long.
  const maxWriteCount = 1 + Math.ceil((performance.now() - start) / 50);
  store.set('value', 'last');
  await vi.waitFor(() => expect(readStoreFile().value).toBe('last'));
  expect(versions.size).toBeLessThanOrEqual(maxWriteCount);
});

test('save() resolves when the current values are on the disk, even while more is being written', async () => {
  const store = new LocalData(path);
  store.set('value', 'x'.repeat(5_000_000));
  await sleep(1);
  for (const mark of [1, 2, 3]) {
    store.set('mark', mark);
    const whenSaved = store.save();
    store.set('later', mark);
    await whenSaved;
    expect(readStoreFile().mark).toBe(mark);
  }
  store.flushSync();
});

test('an entry that cannot be written keeps no other one from the disk', async () => {
  const store = new LocalData(path);
  store.apply({ action: 'set', key: 'lesson', value: { page: 5n } });
  store.set('value', 1);
  await store.save();
  expect(readStoreFile()).toEqual({ value: 1 });
  await vi.waitFor(() => expect(store.get('lesson')).toBeUndefined());
});

/** The megabytes are written as text more than once. */
const SLOW = { timeout: 60_000 * PATIENCE };

test.each([
  ['a few large entries', 5, 5_000_000, 4],
  ['many small entries', 50, 500_000, 32],
])(
  'if a page stores %s without end, only its newest are dropped',
  SLOW,
  async (_, count, size, keptCount) => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    const store = new LocalData(path);
    store.set('lessons', 'x'.repeat(900_000));
    for (let index = 0; index < count; index++) store.set(`page${index}`, 'x'.repeat(size));
    await store.save();
    const keptKeys = Object.keys(readStoreFile());
    expect(keptKeys).toEqual([
      'lessons',
      ...Array.from({ length: keptKeys.length - 1 }, (_, index) => `page${index}`),
    ]);
    expect(keptKeys).toHaveLength(keptCount);
    await vi.waitFor(() => expect(Object.keys(store.toJSON())).toEqual(keptKeys));
  },
);

test('a store that courseware has filled still takes what the client stores later', SLOW, async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  connectBase({ isDroppedFirst: key => key.startsWith('page') });
  const store = new LocalData(path);
  for (let index = 0; index < 34; index++) store.set(`page${index}`, 'x'.repeat(490_000));
  store.set('lessons', 'x'.repeat(2_000_000));
  await store.save();
  expect(Object.keys(readStoreFile())).toContain('lessons');
  connectBase({ isDroppedFirst: () => true });
});

test('an earlier write that is still running does not overwrite what flushSync has saved', async () => {
  const store = new LocalData(path);
  store.set('value', 'x'.repeat(5_000_000));
  await sleep(1);
  store.set('value', 'last');
  store.flushSync();
  await sleep(150);
  expect(readStoreFile()).toEqual({ value: 'last' });
});

test.each(['{"uid": 1', '', '[1]', 'null'])(
  'a damaged store file (%j) is kept under another name, and the store starts empty',
  text => {
    vi.spyOn(console, 'error').mockImplementation(() => {});
    path = join(folder, 'config.json');
    writeFileSync(path, text);
    const store = new LocalData(path);
    expect(store.get('uid')).toBeUndefined();
    store.set('uid', 2);
    store.flushSync();
    expect(readStoreFile()).toEqual({ uid: 2 });
    expect(readFileSync(`${path}.corrupt`, 'utf8')).toBe(text);
  },
);

test.each<[state: string, damage: () => void]>([
  ['damaged', () => writeFileSync(path, '\0\0\0')],
  ['missing', () => rmSync(path)],
])('the store of the last start is used in place of a %s one', (_state, damage) => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  path = join(folder, 'config.json');
  writeFileSync(path, '{"lessons": 2}');
  new LocalData(path).set('lessons', 3);
  const expectLastStore = () => expect(new LocalData(path).toJSON()).toEqual({ lessons: 2 });
  for (const _start of [1, 2]) {
    damage();
    expectLastStore();
  }
  // The next start needs it, too, even if this one has stored nothing.
  expectLastStore();
});

test('a store that another program holds is read later, and not replaced by an empty one', () => {
  path = join(folder, 'config.json');
  writeFileSync(path, '{"uid": 7}');
  const store = new LocalData(path);
  vi.mocked(readTextSync).mockImplementationOnce(() => {
    throw Object.assign(new Error('held'), { code: 'EBUSY' });
  });
  expect(() => store.set('uid', 8)).toThrow('held');
  expect(store.get('uid')).toBe(7);
});

test('a failed write of the store throws no error, and is tried again', async () => {
  const logError = vi.spyOn(console, 'error').mockImplementation(() => {});
  // A file in the place of the folder: writing below it fails even for root.
  writeFileSync(join(folder, 'user'), '');
  const store = new LocalData(path);
  store.set('uid', 3);
  store.flushSync();
  await vi.waitFor(() => expect(logError).toHaveBeenCalled());
  expect(store.get('uid')).toBe(3);
  rmSync(join(folder, 'user'));
  await vi.waitFor(() => expect(readStoreFile()).toEqual({ uid: 3 }), 3000);
});
