import { beforeEach, expect, test, vi } from 'vitest';
import { parseColor } from './colour';
import { formatPlayTime, limitToFirstAndLast } from './pace';
import { LessonSkin } from './skin';
import { createStore } from './store';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'log').mockImplementation(() => {});
});

test.each([
  ['#fff', [255, 255, 255]],
  ['1F6168', [31, 97, 104]],
  ['RGB( 1 , 2 ,3 )', [1, 2, 3]],
  ['rgb(1, 2, 300)', [0, 0, 0]],
  ['rgba(1, 2, 3, 1)', [0, 0, 0]],
  ['#12345', [0, 0, 0]],
  [undefined, [0, 0, 0]],
])('parseColor turns %j into %j', (text, parts) => expect(Object.values(parseColor(text))).toEqual(parts));

test.each([
  [0, '00:00'],
  [245, '04:05'],
  [3845, '1:04:05'],
])('formatPlayTime writes second %i as %s', (second, text) => expect(formatPlayTime(second)).toBe(text));

test('of many seeks in quick succession only the first and the last are carried out', async () => {
  const seek = vi.fn();
  const seekSoon = limitToFirstAndLast(seek, 300);
  for (const position of [1, 2, 3]) seekSoon(position);
  await vi.advanceTimersByTimeAsync(1000);
  seekSoon(4);
  expect(seek.mock.calls).toEqual([[1], [3], [4]]);
});

const CONFIG = {
  courseWareLoadState: { failImg: 'sad' },
  common: { headerBgColor: '#123456' },
  dialog: { positiveBtnColor: '#654321' },
};

test('a theme is read only once, and its images get file addresses', async () => {
  const execute = vi.fn(async () => CONFIG);
  const skin = new LessonSkin({ getThemeConfig: () => ({ path: '/themes/100%#1' }) }, execute);
  expect(skin.getSkinColor('common.headerBgColor')).toBe('');
  await skin.getSkinConfig();
  await skin.getSkinConfig();
  expect(execute).toHaveBeenCalledTimes(1);
  expect(skin.getSkinColor('common.headerBgColor')).toBe('#123456');
  expect(skin.getSkinColor('common.other')).toBeNull();
  expect(skin.getDialogSkin()).toEqual({ positiveBtnColor: '#654321' });
  expect(skin.getSkinImagePath('courseWareLoadState.failImg')).toBe('file:///themes/100%25%231/sad.png');
  expect(skin.getSkinImagePath('courseWareLoadState.loadingImg')).toBe(false);
});

test.each([
  ['no theme', undefined, async () => CONFIG],
  ['a theme without a file', { path: '/t' }, async () => ''],
  ['a client that fails to read the theme', { path: '/t' }, () => Promise.reject(new Error('no'))],
])('with %s the room keeps its default look', async (_, theme, execute) => {
  const skin = new LessonSkin({ getThemeConfig: () => theme }, execute);
  expect(await skin.getSkinConfig()).toBe(false);
  expect([skin.getSkinImagePath('a.b'), skin.getDialogSkin()]).toEqual([false, {}]);
});

test("the actions of the classroom's store also change the state of this room", async () => {
  const store = createStore();
  await store.dispatch('setScreenShotAnimation', true);
  await store.dispatch('ui/SET_IS_FULL_SCREEN', true);
  const { praiseInfo } = store.state;
  await store.dispatch('showPraise', null);
  expect([store.state.showScreenShotAnimation, store.ui.IS_FULL_SCREEN]).toEqual([true, true]);
  expect(store.state.praiseInfo).not.toBe(praiseInfo);
});
