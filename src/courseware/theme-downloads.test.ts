import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { zipOf } from '../../scripts/zip';
import { addPackageFile, peer, setFaults } from '../../service/peers/package-files';
import { Service } from '../../service/server';
import { commonData } from '../base/class-data/common-data';
import { localData } from '../base/store/local-data';
import { APP_USER_LOCAL_TEMP_PATH } from '../config';
import { heavyWork } from '../downloads/heavy-work';
import { LocalDataKey, type ReadyPackage } from '../vocabulary';
import { theme } from './lesson-themes';
import { downloadTheme, getThemeFileById, getThemePathById } from './older-themes';
import { sourceManager } from './source-manager';
import { themePreLoad } from './theme-preload';

vi.mock('../config', async load => {
  const { mkdtempSync } = await import('node:fs');
  const { tmpdir } = await import('node:os');
  const temp = mkdtempSync(`${tmpdir()}/themes-`);
  return {
    ...(await load<object>()),
    APP_USER_LOCAL_TEMP_PATH: temp,
    APP_USER_LOCAL_DOWNLOAD_PATH: `${temp}/download`,
    APP_USER_LOCAL_LECTURE_PATH: `${temp}/lecture`,
    APP_USER_THEME_CACHE_PATH: `${temp}/Theme`,
  };
});
vi.mock('../downloads/heavy-work', async () => {
  const { createTestProcess: sourceProcess } = await import('../downloads/testing');
  return { heavyWork: sourceProcess() };
});

const service = new Service([peer]);
const EARLIER = { 7: { 11: '/lecture/7/11_a' } };

beforeAll(() => service.start());
afterAll(async () => {
  heavyWork.end();
  await service.close();
  rmSync(APP_USER_LOCAL_TEMP_PATH, { recursive: true, force: true });
});
beforeEach(() => {
  setFaults({});
  service.requests.length = 0;
  theme._bootstrap();
  localData.set(LocalDataKey.THEME_CONFIG, EARLIER);
});

/** `around`: a folder around the theme, as some packages have it. */
async function item(sourceType: number, around = '') {
  const files = { 'config.json': `{"type":${sourceType}}`, 'animation/board.png': 'png' };
  const zip = await zipOf(
    Object.fromEntries(Object.entries(files).map(([name, text]) => [around + name, text])),
  );
  const { path, digest } = addPackageFile(`${sourceType}.zip`, zip);
  return { sourceType, url: service.origin + path, digest };
}

test('themes are downloaded without the rest of a lesson, and the open class keeps its layout', async () => {
  const layout = { hdSourceCopy: false, reSourceSplit: true };
  const engine = sourceManager.formatSourceData([await item(81)], 8, layout) as ReadyPackage[];
  sourceManager.cacheSourceTypePath(engine, 8);
  const containers = sourceManager.getNowRuntimeContainerConf(8);
  const resource = [await item(9), await item(11)];
  await expect(themePreLoad._startLoad({ resource, curResourceId: 8 })).resolves.toBe(true);
  const path = join(sourceManager.lecturePath, '8', `11_${resource[1]!.digest}`);
  expect(localData.get(LocalDataKey.THEME_CONFIG)).toEqual({ ...EARLIER, 8: { 11: path } });
  expect(readFileSync(join(path, 'config.json'), 'utf8')).toBe('{"type":11}');
  expect(sourceManager.getNowRuntimeContainerConf(8)).toEqual(containers);
});

test('if a theme of a lesson fails or has no digest, none of them is used', async () => {
  const resource = [await item(11), await item(12)];
  setFaults({ '12.zip': { status: 404 } });
  for (const broken of [{}, { digest: '' }]) {
    const list = [resource[0]!, { ...resource[1]!, ...broken }];
    await expect(themePreLoad._startLoad({ resource: list, curResourceId: 8 })).resolves.toBe(true);
  }
  expect(localData.get(LocalDataKey.THEME_CONFIG)).toEqual(EARLIER);
});

test.each(['', 'skin/'])('the older way to download themes finds one in the folder "%s"', async around => {
  const { url, digest, sourceType } = await item(14, around);
  const cdnUrlList = [url, { url: `${service.origin}/missing.zip` }];
  await downloadTheme([{ sourceType, digest, cdnUrlList }], 8);
  expect(service.requests.map(({ path }) => path)).toEqual([new URL(url).pathname, '/missing.zip']);
  const folder = join(APP_USER_LOCAL_TEMP_PATH, 'Theme/8/14', digest);
  expect(localData.get(LocalDataKey.THEME_CONFIG)).toEqual({ ...EARLIER, 8: { 14: folder } });
  expect(getThemePathById(8, 14)).toBe(folder);
  await expect(getThemeFileById('config', 8, 14)).resolves.toEqual({ type: 14 });
  await expect(getThemeFileById('board', 8, 14)).resolves.toBe(join(folder, 'animation/board.png'));
  await expect(getThemeFileById('config', 8, 11)).resolves.toBeUndefined();
});

test('of too many stored lessons, the open class keeps its themes', () => {
  commonData.setGeneralData('liveRoomId', 3);
  for (let id = 1; id <= 6; id++) {
    theme._cacheThemeConfig(id, { extData: { sourceType: 11 }, targetUnzipPath: `/${id}` });
  }
  const stored = localData.get(LocalDataKey.THEME_CONFIG);
  expect(stored).toEqual({ 3: { 11: '/3' }, 6: { 11: '/6' } });
});

test('a theme that fails, or whose digest leads elsewhere, replaces none', async () => {
  const missing = { sourceType: 11, digest: 'gone', url: `${service.origin}/missing.zip` };
  await downloadTheme([missing, { ...(await item(12)), digest: '../../x' }], 7);
  expect(localData.get(LocalDataKey.THEME_CONFIG)).toEqual(EARLIER);
});
