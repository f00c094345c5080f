/** How long a student waits for a view: from asking for it until its page, a local one, is on the screen. */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { DesktopShell } from '../src/shell/shell';
import type { View, Window } from '../src/shell/types';
import { median, openShell } from './shell';

/** Milliseconds. */
export const LIMITS = { show: 150, raise: 17 };

const ROUNDS = 21;
const BOUNDS = { x: 40, y: 40, width: 800, height: 500 };
const PAGE = '<!doctype html><style>body { background: #fc5 }</style><h1>Lesson</h1>';
/** Answers when the next picture has been drawn. */
const DRAWN = 'new Promise(drawn => requestAnimationFrame(() => setTimeout(drawn)))';

export async function measureViews(): Promise<{ show: number; raise: number }> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-views-'));
  const file = join(folder, 'lesson.html');
  writeFileSync(file, PAGE);
  const { shell, engine } = await openShell(join(folder, 'profile'));
  try {
    shell.network.allowFiles(folder);
    const window = shell.windows.create({ width: 1070, height: 680 });
    await window.page.loadFile(file);
    const open = () => showView(shell, window, file);
    // The first view pays for what all others share.
    const below = await open();
    const shows: number[] = [];
    const raises: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const start = performance.now();
      const view = await open();
      shows.push(performance.now() - start);
      raises.push(await timeOfRaise(window, below));
      view.destroy();
    }
    return { show: median(shows), raise: median(raises) };
  } finally {
    await engine.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
  }
}

async function showView(shell: DesktopShell, window: Window, file: string): Promise<View> {
  const view = shell.windows.createView({ transparent: true });
  window.addView(view);
  view.setBounds(BOUNDS);
  await view.page.loadFile(file);
  await view.page.executeJavaScript(DRAWN);
  return view;
}

/** From the call until the window has been drawn again, without the way there and back. */
async function timeOfRaise(window: Window, view: View): Promise<number> {
  const wait = async () => {
    const start = performance.now();
    await view.page.executeJavaScript(DRAWN);
    return performance.now() - start;
  };
  const usual = await wait();
  window.raiseView(view);
  return Math.max(0, (await wait()) - usual);
}

if (process.argv[1]?.endsWith('views.ts')) {
  const { show, raise } = await measureViews();
  console.log(`a view and its page: ${show.toFixed(0)} ms, limit ${LIMITS.show} ms`);
  console.log(`raising a view: ${raise.toFixed(1)} ms more than a frame, limit ${LIMITS.raise} ms`);
}
