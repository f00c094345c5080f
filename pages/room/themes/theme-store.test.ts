import { beforeEach, expect, test, vi } from 'vitest';
import type { RoomCommonData } from '../data/common-data';
import type { RoomHost } from '../kernel/host';

await vi.hoisted(async () => (await import('../../../test/support/page-globals')).stubPage());
const { SkinThemeStore } = await import('./skins');

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
});

const CONFIGS: Record<number, object> = {
  11: { feedback: { right: 'right' }, yesNoCard: { yesNoCardYesImg: 'yes' } },
  14: { commonCurrencyView: { interactionDialogCurrencyLot: 'coin', normalCurrencyImg: 'star' } },
};
const FOLDERS: Record<number, string> = { 11: '/t#1/11', 14: '/t#1/14' };

/** The client with a lesson's themes, by its newer way or by the older one. */
function createStore({ hasNewApi = true, skinsDownloadType = 1 } = {}) {
  const files: Record<string, unknown> = {
    '/t#1/11/right/index.json': {
      assets: [
        { u: 'images/', p: 'a.png' },
        { u: '', p: 'data:x' },
      ],
    },
  };
  const invokeMethod = {
    executeMethod: vi.fn(async (method: string, { sourceType }: { sourceType: number }) =>
      method === 'getThemeConfig' ? CONFIGS : FOLDERS[sourceType],
    ),
    fileReader: async (path: string) => ({ content: files[path] ? JSON.stringify(files[path]) : '' }),
  };
  const classData = {
    getLiveRoomId: () => 9001,
    getPreloadingData: () => ({ skinsDownloadType }),
    getGrayConfig: () => ({ pc_newtheme_api: hasNewApi }),
    getThemePathById: (_key: string, type: number) => FOLDERS[type],
    getThemeFileById: (_name: string, _key: string, type: number) => CONFIGS[type],
  };
  const host = { invokeMethod } as unknown as RoomHost;
  return { store: new SkinThemeStore(host, classData as unknown as RoomCommonData), invokeMethod };
}

test.each([true, false])('themes are found with pc_newtheme_api %s', async hasNewApi => {
  const { store } = createStore({ hasNewApi });
  await store.getConfigJSON({ sourceTypes: [11, 14] });
  expect(store.getSkinEnhancedFeedback()).toEqual({ right: 'right', currency: '/t#1/14/coin' });
  expect(store.getInteractSkin(100)).toMatchObject({ yesNoCardYesImg: 'file:///t%231/11/yes.png' });
  expect(store.getCurrencyImg()).toBe(hasNewApi ? 'file:///t%231/14/star.png' : '');
});

test("images of a theme animation get file addresses, and no animation outside the theme's folder is read", async () => {
  const { store } = createStore();
  await store.getConfigJSON({ sourceTypes: [11] });
  const animation = await store.getOuterLottie({ name: 'feedback.right', sourceType: 11 });
  expect(animation).toEqual({
    assets: [
      { u: '', p: 'file:///t%231/11/right/images/a.png' },
      { u: '', p: 'data:x' },
    ],
  });
  const outside = { name: 'x', sourceType: 11, originName: '../../secret' } as const;
  expect(await store.getOuterLottie(outside)).toBeUndefined();
});

test("a lesson that allows no themes has the client's default look, and requests no theme", async () => {
  const { store, invokeMethod } = createStore({ skinsDownloadType: 0 });
  expect(await store.getConfigJSON({ useSwitchControl: true, sourceTypes: [11] })).toBe(false);
  expect(invokeMethod.executeMethod).not.toHaveBeenCalled();
  expect(store.getSkinEnhancedPraise()).toEqual({ flower: '' });
  expect(store.getSkinDialog()).toMatchObject({ positiveBtnColor: '#ffe052' });
});
