/**
 * Starts the unmodified client, and also takes commands from the process that started it, over their IPC channel. This
 * entry is built for scripts and tests only and never ships with the product.
 */
import { writeFile } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../src/base/events/lifecycle-hub';
import { application, windows } from '../src/shell';
import type { Page, Point } from '../src/shell/types';
import type { ShellWindow } from '../src/shell/windows/window';
import { click, crashBrowser, crashPage, drag, hover, pressKey, swipe, typeText } from './input';
import type { Command, Commands, PageSummary, Report } from './protocol';
import { scenes } from './scenes';

// Fake devices, so that there are a microphone, a loudspeaker and a camera on every computer.
application.appendSwitch('use-fake-device-for-media-stream');
// The key of the stand-in's certificate. `scripts/trust-stand-in.mjs` tells only Node to trust it.
application.appendSwitch(
  'ignore-certificate-errors-spki-list',
  'Ld+WMDvP5GGsXCXifd5NGZwQHOuCWlmWytEroagquFA=',
);

/** How long to wait until a page has drawn two frames, and until a moving element stands still. */
const FRAMES_LIMIT_MS = 1000;
const MOVEMENT_LIMIT_MS = 5000;
/** An element that moves fewer pixels than this between two checks counts as still: some sway in their place. */
const MAX_SWAY = 0.5;
const MAX_ATTEMPTS = 5;
/** Two clicks that are closer to each other can be a double click for the client's pages. */
const DOUBLE_CLICK = { withinMs: 600, pixels: 20 };

const commands: { [K in keyof Commands]: (...args: Parameters<Commands[K]>) => unknown } = {
  listWindows: () =>
    windows.all().map(window => ({
      ...summaryOf(window.page),
      isVisible: window.isVisible(),
      bounds: window.getBounds(),
      views: window.views.map(view => ({
        ...summaryOf(view.page),
        bounds: view.getBounds(),
        isVisible: view.isVisible(),
      })),
    })),
  run: (id, code) => pageOf(id).executeJavaScript(code),
  click: async (id, selector) => {
    const page = pageOf(id);
    const point = await aimAt(page, selector);
    await untilSingleClick(point);
    await click(page, point);
  },
  tap: async (id, selector) => {
    const page = pageOf(id);
    await swipe(page, [await findMiddle(page, selector)]);
  },
  type: async (id, selector, text) => {
    const page = pageOf(id);
    await click(page, await aimAt(page, selector));
    await typeText(page, text);
  },
  press: (id, key, ...heldKeys) => pressKey(pageOf(id), key, ...heldKeys),
  drag: async (id, selector, targetSelector) => {
    const page = pageOf(id);
    const [from, to] = [await aimAt(page, selector), await findMiddle(page, targetSelector)];
    await drag(page, [from, { x: (from.x + to.x) / 2, y: (from.y + to.y) / 2 }, to]);
  },
  photograph: async (id, path) => {
    const window = windows.byId(id)!;
    await window.whenShown();
    const picture = await window.capture();
    await writeFile(path, await picture.toPNG());
  },
  crash: id => crashPage(pageOf(id)),
  crashBrowser: () => crashBrowser(windows.all()[0]!.page),
  close: id => (windows.byId(id) as ShellWindow | null)?.closeForUser(),
  scene: (name, args) => (scenes[name] as (...args: unknown[]) => unknown)(...args),
  quit: () => application.quit(),
};

function summaryOf(page: Page): PageSummary {
  return { id: page.id, url: page.url, title: page.title, isLoading: page.isLoading };
}

function pageOf(id: number): Page {
  const page = windows.pageById(id);
  if (!page) throw new Error(`no page ${id}`);
  return page;
}

let lastClick = { x: 0, y: 0, time: 0 };

/** Waits until a click at this place is no longer taken for the second half of a double click. */
async function untilSingleClick({ x, y }: Point): Promise<void> {
  const isNear = Math.hypot(x - lastClick.x, y - lastClick.y) < DOUBLE_CLICK.pixels;
  if (isNear) await delay(lastClick.time + DOUBLE_CLICK.withinMs - Date.now());
  lastClick = { x, y, time: Date.now() };
}

/**
 * Moves the pointer to the middle of an element and returns that point. Tries again if the pointer doesn't hit: a
 * window that opens or comes back gets its size late, and then everything in it moves. A covered element is never hit;
 * the click then goes to what covers it.
 */
async function aimAt(page: Page, selector: string): Promise<Point> {
  await page.window?.whenShown();
  const hitTest = `document.querySelector(${JSON.stringify(selector)})?.matches(':hover')`;
  for (let attempt = 1; ; attempt++) {
    const middle = await findMiddle(page, selector);
    await hover(page, middle);
    if (attempt === MAX_ATTEMPTS || (await page.executeJavaScript(hitTest)) !== false) return middle;
  }
}

/**
 * Returns the middle of an element once it stands still. On a busy computer an element takes long to slide to its
 * place, and an earlier click would hit something else.
 */
function findMiddle(page: Page, selector: string): Promise<Point> {
  return page.executeJavaScript(`(async () => {
    const find = () => {
      const element = document.querySelector(${JSON.stringify(selector)});
      if (!element) throw new Error('nothing matches ' + ${JSON.stringify(selector)});
      element.scrollIntoView({ block: 'nearest' });
      const { left, top, width, height } = element.getBoundingClientRect();
      return { x: left + width / 2, y: top + height / 2 };
    };
    // A movement begins with the first frame and is seen in the second. A page that isn't shown has none.
    const twoFrames = () => new Promise(done => {
      requestAnimationFrame(() => requestAnimationFrame(done));
      setTimeout(done, ${FRAMES_LIMIT_MS});
    });
    const endTime = Date.now() + ${MOVEMENT_LIMIT_MS};
    for (let lastMiddle = find(); ; ) {
      await twoFrames();
      const middle = find();
      const distance = Math.hypot(middle.x - lastMiddle.x, middle.y - lastMiddle.y);
      // On a busy computer a movement waits some frames for its start.
      const isAboutToMove = !document.hidden && document.getAnimations().some(animation => animation.pending);
      if ((distance < ${MAX_SWAY} && !isAboutToMove) || Date.now() > endTime) return middle;
      lastMiddle = middle;
    }
  })()`);
}

const sendReport = (message: Report) => process.send?.(message);

process.on('message', async ({ id, name, args }: Command) => {
  try {
    const command = commands[name] as (...args: unknown[]) => unknown;
    sendReport({ id, result: await command(...args) });
  } catch (error) {
    sendReport({ id, error: String(error) });
  }
});

// A client that has started again by itself has no driver that could operate or end it.
if (!process.connected) process.exit();

// The driver's process has ended without `quit`.
process.once('disconnect', () => application.quit());

for (const name of Object.values(IAppGlobalEventEnumV2)) {
  globalEventHub.on(name, () =>
    sendReport({ announced: name, uptimeMs: Math.round(process.uptime() * 1000) }),
  );
}

// Must come after the listeners above, because importing the client starts it.
void import('../app/main');
