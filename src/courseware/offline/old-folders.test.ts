import { expect, test, vi } from 'vitest';
import { userSettingManager } from '../../base/files/user-settings';
import { localData } from '../../base/store/local-data';
import { StoreDocument } from '../../base/store/store-document';
import { BaseRegedit } from '../../base/tools/registry-settings';
import { FILE_DIR } from '../../vocabulary';
import { transferOldPath } from './old-folders';

vi.mock('../../base/tools/environment', async original => ({
  ...(await original<object>()),
  isWindows: true,
}));

test("the older client's folder is taken over, but does not replace one that the student has chosen since", async () => {
  const store = new StoreDocument({});
  vi.spyOn(localData, 'get').mockImplementation(key => store.get(key));
  vi.spyOn(localData, 'set').mockImplementation((key, value) => store.set(key, value));
  vi.spyOn(BaseRegedit, 'getRegeditValue').mockResolvedValue('E:\\films');
  await userSettingManager.initialize();
  await transferOldPath();
  expect(userSettingManager.getSetting(FILE_DIR.cacheVideo)).toBe('E:\\films');
  userSettingManager.setSetting(FILE_DIR.cacheVideo, 'D:\\films');
  await transferOldPath();
  expect(userSettingManager.getSetting(FILE_DIR.cacheVideo)).toBe('D:\\films');
});
