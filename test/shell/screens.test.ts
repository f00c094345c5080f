import { expect, test } from 'vitest';
import { createFolder, startRealShell } from '../support/real-shell';

test('a window opens on the screen of the one that the student is using', async () => {
  await using real = await startRealShell(createFolder(), [['screen-info', '{1920x1080}{1366x768}']]);
  const { windows } = real.shell;
  const home = windows.create({ width: 800, height: 500 });
  await home.page.loadURL(real.servePage('home'));
  home.setBounds({ x: 2000, y: 100 });
  const measureNextX = () => {
    const room = windows.create({ width: 600, height: 400, show: false });
    const { x } = room.getBounds();
    room.destroy();
    return x;
  };
  await expect.poll(measureNextX, { interval: 300 }).toBe(1920 + (1366 - 600) / 2);
});
