import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FakePage } from '../../test/support/fake-shell';
import { findDefaultFolders, userSettingManager } from '../base/files/user-settings';
import { closeMode, openMode } from './eye-protection';
import { getScreenShot, SaveImg, sanitizeFileName } from './page-capture';

let pictureFolder: string;

beforeEach(() => {
  pictureFolder = mkdtempSync(join(tmpdir(), 'pictures-'));
  vi.spyOn(userSettingManager, 'getSetting').mockReturnValue(pictureFolder);
});
afterEach(() => rmSync(pictureFolder, { recursive: true }));

test.each([
  ['第3课 10:30', '第3课 10-30'],
  ['10:30:45', '10-3045'],
  ['a?b*c', 'abc'],
  [':::', 'unnamed'],
  [7, ''],
])('%s becomes the file name "%s"', (name, expected) => {
  expect(sanitizeFileName(name)).toBe(expected);
});

test('no name of a picture keeps the client busy', async () => {
  const start = performance.now();
  for (const name of ['1'.repeat(30_000), `a${' .'.repeat(15_000)}b`, '1'.repeat(60_000)])
    await getScreenShot({ page: new FakePage('view', {}) }, { lessonName: name, fileName: name }).catch(
      () => {},
    );
  expect(performance.now() - start).toBeLessThan(500);
});

test.each([
  [{ fileName: 'shot', fileType: 'PNG', lessonName: '第3课' }, '第3课/shot.png', 'png'],
  [{ fileName: 'shot', saveTo: '/x/Lesson1' }, 'Lesson1/shot.jpeg', 'jpeg'],
  [{ fileName: 'shot', saveTo: '/x/Lesson1\\\\' }, 'Lesson1/shot.jpeg', 'jpeg'],
  [{ fileName: 'shot', lessonName: 2024 as never }, '2024/shot.jpeg', 'jpeg'],
  [{ fileName: 'shot', lessonName: 'Look at me...' }, 'Look at me/shot.jpeg', 'jpeg'],
  [{ fileName: '../../shot', lessonName: '../../out' }, 'out/shot.jpeg', 'jpeg'],
] as const)('a screenshot with the options %o is saved as %s', async (options, path, content) => {
  const { filePath } = await getScreenShot({ page: new FakePage('view', {}) }, options);
  expect(filePath).toBe(join(pictureFolder, path));
  expect(readFileSync(filePath, 'utf8')).toBe(content);
});

test('a picture that a page names by a number does not replace the one before it', async () => {
  const save = (fileName: unknown) => SaveImg({ data: 'AAAA', saveTo: pictureFolder, fileName } as object);
  expect((await save(7)).filePath).not.toBe((await save(8)).filePath);
});

test('a picture whose folder cannot be written is saved in the default folder', async () => {
  const unusableFolder = join(pictureFolder, 'a-file');
  writeFileSync(unusableFolder, '');
  const data = `data:image/svg+xml;base64,${Buffer.from('drawing').toString('base64')}`;
  const { filePath, base64 } = await SaveImg({
    data,
    saveTo: join(unusableFolder, 'below'),
    fileName: 'mine',
  });
  expect(filePath).toBe(join(pictureFolder, 'mine.jpeg'));
  expect(readFileSync(filePath, 'utf8')).toBe('drawing');
  expect(base64).toBe(data);
  vi.mocked(userSettingManager.getSetting).mockReturnValue(unusableFolder);
  const rescued = await SaveImg({ data, saveTo: unusableFolder });
  expect(rescued.filePath).toContain(findDefaultFolders().screenShot);
});

test('the tint of a page is applied once, restored after a reload, and accepts only colours', async () => {
  const page = new FakePage('view', {});
  await openMode(page, '1,2,3');
  await openMode(page, '4,5,6');
  expect(page.scripts).toHaveLength(1);
  page.emit('did-finish-load');
  expect(page.scripts).toHaveLength(2);
  expect(page.scripts[1]).toContain('rgb(1,2,3)');
  await closeMode(page);
  page.emit('did-finish-load');
  expect(page.scripts).toHaveLength(3);
  await openMode(page, '0);} body { background: url(https://evil.example)');
  expect(page.scripts[3]).toContain('rgb(202,239,209)');
});
