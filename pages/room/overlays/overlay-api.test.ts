import { expect, test, vi } from 'vitest';

await vi.hoisted(async () => (await import('../../../test/support/page-globals')).stubPage());
const { startRoomLayer } = await import('../plugin');

test('overlays fill the window, but the energy board lies at its edge, and tips over the courseware', async () => {
  vi.stubGlobal('addEventListener', () => {});
  const courseware = { left: 100, top: 50, width: 800, height: 600 };
  vi.stubGlobal('document', {
    getElementById: () => ({ getBoundingClientRect: () => courseware }),
    documentElement: { classList: { contains: () => false } },
  });
  Object.assign(window, { scrollX: 0, scrollY: 0 });
  const invokeMethod = { getContentSize: async () => ({ data: [1280, 720] }) };
  const client = { invokeMethod, invokeEmitOn: { on() {} }, bvManager: {} };
  const { overlays } = startRoomLayer(client as never);
  expect(await overlays.UIDefaultBounding()).toMatchObject({
    ResultFeedback: { x: 0, y: 0, width: 1280, height: 720 },
    EnergyShow: { x: 0, y: 173, width: 230, height: 300 },
    AiTips: { x: 110, y: 504, width: 400, height: 126 },
  });
});
