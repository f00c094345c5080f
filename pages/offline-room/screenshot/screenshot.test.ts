import { beforeEach, expect, test, vi } from 'vitest';
import { ScreenshotService } from './screenshot';

beforeEach(() => {
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  vi.useFakeTimers({ now: new Date(2024, 2, 2, 9, 5, 3), toFake: ['Date'] });
  const area = { left: 100.4, top: 50.6, width: 960.5, height: 720 };
  vi.stubGlobal('document', {
    getElementById: () => ({ getBoundingClientRect: () => area }),
    body: { classList: { add() {}, remove() {} } },
  });
  vi.stubGlobal('requestAnimationFrame', (draw: () => void) => draw());
});

const getScreenShotPath = async () => '/pictures/';
const lesson = { lessonName: '《分/数》！(1)' };

test('without a player, the client takes the screenshot of the courseware', async () => {
  const screenShot = vi.fn(async () => ({ isScreenShotSuccess: 0, base64: 'picture' }));
  const service = new ScreenshotService({ getScreenShotPath, screenShot } as never);
  expect(await service.getBase64(lesson)).toEqual({ data: 'picture', errNo: '0', errStr: '' });
  expect(screenShot).toHaveBeenCalledWith({
    saveTo: '/pictures/《分数》！(1)\\',
    fileName: '20240302090503',
    fileType: 'PNG',
    rect: { x: 100, y: 51, width: 960.5, height: 720 },
    containerType: 'browserWindow',
    containerName: 'room',
  });
});

test.each([
  ['no folder', {}],
  ['a client that fails', { getScreenShotPath, screenShot: () => Promise.reject(new Error('no')) }],
])('with %s the student is told to check permissions and the folder', async (_, methods) => {
  const { data, errStr } = await new ScreenshotService(methods as never).getBase64(lesson);
  expect([data, errStr]).toEqual([undefined, '截图遇到未知异常，请检查权限和截图路径']);
});

test.each([
  ['0', 'picture', 'success'],
  ['0', null, '截图失败，获取不到截图数据'],
  ['-9982', 'picture', '截图失败，无访问权限，请切换笔记截屏保存路径'],
  ['-1', 'picture', '截图失败，请重试'],
])('the answer %s of the player and the file %j lead to the message "%s"', async (answer, file, errStr) => {
  const saveVideoFrame = vi.fn(async () => answer);
  const methods = { getScreenShotPath, readFileAsBase64: async () => file };
  const screenshot = await new ScreenshotService(methods as never, { saveVideoFrame }).getBase64(lesson);
  expect(screenshot.errStr).toBe(errStr);
  expect(saveVideoFrame).toHaveBeenCalledWith(
    expect.objectContaining({ path: '/pictures/分数1\\20240302090503.png' }),
  );
});
