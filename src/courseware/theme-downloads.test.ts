import { readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createZip } from '../../scripts/zip';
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
  const { createTestProcess } = await import('../downloads/testing');
  return { heavyWork: createTestProcess() };
});

const service = new Service([peer]);
const EARLIER_THEMES = { 7: { 11: '/lecture/7/11_a' } };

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
  localData.set(LocalDataKey.THEME_CONFIG, EARLIER_THEMES);
});

/** `topFolder`: a folder around the theme, as some packages have it. */
async function addTheme(sourceType: number, topFolder = '') {
  const files = { 'config.json': `{"type":${sourceType}}`, 'animation/board.png': 'png' };
  const zip = await createZip(
    Object.fromEntries(Object.entries(files).map(([name, text]) => [topFolder + name, text])),
  );
  const { path, digest } = addPackageFile(`${sourceType}.zip`, zip);
  return { sourceType, url: service.origin + path, digest };
}

test('themes are downloaded without the rest of a lesson, and the open class keeps its layout', async () => {
  const layout = { hdSourceCopy: false, reSourceSplit: true };
  const enginePackages = sourceManager.formatSourceData([await addTheme(81)], 8, layout) as ReadyPackage[];
  sourceManager.cacheSourceTypePath(enginePackages, 8);
  const containers = sourceManager.getNowRuntimeContainerConf(8);
  const resource = [await addTheme(9), await addTheme(11)];
  await expect(themePreLoad._startLoad({ resource, curResourceId: 8 })).resolves.toBe(true);
  const path = join(sourceManager.lecturePath, '8', `11_${resource[1]!.digest}`);
  expect(localData.get(LocalDataKey.THEME_CONFIG)).toEqual({ ...EARLIER_THEMES, 8: { 11: path } });
  expect(readFileSync(join(path, 'config.json'), 'utf8')).toBe('{"type":11}');
  expect(sourceManager.getNowRuntimeContainerConf(8)).toEqual(containers);
});

test('if a theme of a lesson fails or has no digest, none of them is used', async () => {
  const resource = [await addTheme(11), await addTheme(12)];
  setFaults({ '12.zip': { status: 404 } });
  for (const changes of [{}, { digest: '' }]) {
    const list = [resource[0]!, { ...resource[1]!, ...changes }];
    await expect(themePreLoad._startLoad({ resource: list, curResourceId: 8 })).resolves.toBe(true);
  }
  expect(localData.get(LocalDataKey.THEME_CONFIG)).toEqual(EARLIER_THEMES);
});

test.each(['', 'skin/'])('the older way to download themes finds one in the folder "%s"', async topFolder => {
  const { url, digest, sourceType } = await addTheme(14, topFolder);
  const cdnUrlList = [url, { url: `${service.origin}/missing.zip` }];
  await downloadTheme([{ sourceType, digest, cdnUrlList }], 8);
  expect(service.requests.map(({ path }) => path)).toEqual([new URL(url).pathname, '/missing.zip']);
  const folder = join(APP_USER_LOCAL_TEMP_PATH, 'Theme/8/14', digest);
  expect(localData.get(LocalDataKey.THEME_CONFIG)).toEqual({ ...EARLIER_THEMES, 8: { 14: folder } });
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
  const storedThemes = localData.get(LocalDataKey.THEME_CONFIG);
  expect(storedThemes).toEqual({ 3: { 11: '/3' }, 6: { 11: '/6' } });
});

test('a theme that fails, or whose digest leads elsewhere, replaces none', async () => {
  const missingTheme = { sourceType: 11, digest: 'gone', url: `${service.origin}/missing.zip` };
  await downloadTheme([missingTheme, { ...(await addTheme(12)), digest: '../../x' }], 7);
  expect(localData.get(LocalDataKey.THEME_CONFIG)).toEqual(EARLIER_THEMES);
});
