/**
 * Mouse and keyboard for tests. Their input takes the same way as a user's, so what lies above a page gets it first.
 * The product never imports this file.
 */
import { setTimeout as delay } from 'node:timers/promises';
import type { Protocol } from 'devtools-protocol';
import type { EngineCalls, EngineSession } from '../src/shell/engine/session';
import type { ShellPage } from '../src/shell/pages/page';
import { within } from '../src/shell/tools/time-limit';
import type { Page, Point } from '../src/shell/types';

/**
 * The browser sometimes never answers input: a key that opens a window, because the window that got it has lost the
 * keyboard, or a click on a view that closes at that moment.
 */
const ANSWER_LIMIT_MS = 5000;

export interface ClickOptions {
  button?: 'left' | 'right' | 'middle';
  count?: number;
}

export async function hover(page: Page, point: Point): Promise<void> {
  await whenPainted(page);
  await sendMouse(page, 'mouseMoved', point);
}

/** Clicks at a point of the page. The page or view that is on top there gets the click. */
export async function click(
  page: Page,
  point: Point,
  { button = 'left', count = 1 }: ClickOptions = {},
): Promise<void> {
  await hover(page, point);
  for (let clickCount = 1; clickCount <= count; clickCount++) {
    await sendMouse(page, 'mousePressed', point, { button, buttons: 1, clickCount });
    await sendMouse(page, 'mouseReleased', point, { button, clickCount });
  }
}

/** Presses at the first point, moves over the others and lets go at the last. */
export async function drag(page: Page, points: Point[]): Promise<void> {
  const [first, ...others] = points;
  await hover(page, first!);
  await sendMouse(page, 'mousePressed', first!, { button: 'left', buttons: 1, clickCount: 1 });
  for (const point of others) await sendMouse(page, 'mouseMoved', point, { button: 'left', buttons: 1 });
  await sendMouse(page, 'mouseReleased', points.at(-1)!, { button: 'left', clickCount: 1 });
}

/** How often a touch screen reports a finger. */
const TOUCH_INTERVAL_MS = 16;

/** Touches the first point, moves through the others, and lifts the finger. */
export async function swipe(page: Page, points: Point[]): Promise<void> {
  await whenPainted(page);
  let type: 'touchStart' | 'touchMove' = 'touchStart';
  for (const point of points) {
    await sendInput(page, 'Input.dispatchTouchEvent', { type, touchPoints: [toWindowPoint(page, point)] });
    await delay(TOUCH_INTERVAL_MS);
    type = 'touchMove';
  }
  await sendInput(page, 'Input.dispatchTouchEvent', { type: 'touchEnd', touchPoints: [] });
}

/** Types into whatever has the focus in the page's window. */
export async function typeText(page: Page, text: string): Promise<void> {
  for (const letter of text) {
    if (letter === '\n') await pressKey(page, 'Enter');
    else await sendKey(page, { key: letter, text: letter });
  }
}

const NAMED_KEYS: Record<string, { virtualKeyCode: number; text?: string }> = {
  Backspace: { virtualKeyCode: 8 },
  Tab: { virtualKeyCode: 9 },
  Enter: { virtualKeyCode: 13, text: '\r' },
  Escape: { virtualKeyCode: 27 },
  ArrowLeft: { virtualKeyCode: 37 },
  ArrowUp: { virtualKeyCode: 38 },
  ArrowRight: { virtualKeyCode: 39 },
  ArrowDown: { virtualKeyCode: 40 },
  Delete: { virtualKeyCode: 46 },
  F5: { virtualKeyCode: 116 },
  F12: { virtualKeyCode: 123 },
};

const MODIFIERS = { alt: 1, control: 2, meta: 4, shift: 8 };
export type HeldKey = keyof typeof MODIFIERS;

/** Presses a key by its name: "Enter", or a letter. */
export async function pressKey(page: Page, name: string, ...heldKeys: HeldKey[]): Promise<void> {
  const namedKey = NAMED_KEYS[name];
  const modifiers = heldKeys.reduce((sum, heldKey) => sum | MODIFIERS[heldKey], 0);
  const text = namedKey ? namedKey.text : heldKeys.length === 0 ? name : undefined;
  const windowsVirtualKeyCode = namedKey?.virtualKeyCode ?? name.toUpperCase().charCodeAt(0);
  await sendKey(page, {
    key: name,
    code: namedKey ? name : `Key${name.toUpperCase()}`,
    windowsVirtualKeyCode,
    modifiers,
    text,
  });
}

/** How long to wait for a page's first paint, because the engine drops earlier input. Some pages never paint. */
const FIRST_PAINT_LIMIT_MS = 2000;

/**
 * Waits until the latest changes of the page and its window are painted: the engine finds the target of a click by what is on
 * the screen.
 */
async function whenPainted(page: Page): Promise<void> {
  const { host } = await (page as ShellPage).whenSeated();
  const expression = `new Promise(done => {
    const check = () => (performance.getEntriesByType('paint').length > 0 || performance.now() > ${FIRST_PAINT_LIMIT_MS} ? done() : requestAnimationFrame(check));
    requestAnimationFrame(() => requestAnimationFrame(check));
  })`;
  const waitForPaint = async (session: EngineSession | null) =>
    session?.send('Runtime.evaluate', { expression, awaitPromise: true });
  await waitForPaint(host.session);
  // There is no answer from a page that hangs or can't be seen.
  const whenPagePainted = waitForPaint((page as ShellPage).session).catch(() => {});
  await within(whenPagePainted, FIRST_PAINT_LIMIT_MS);
}

async function sendMouse(
  page: Page,
  type: Protocol.Input.DispatchMouseEventRequest['type'],
  point: Point,
  options: Partial<Protocol.Input.DispatchMouseEventRequest> = {},
): Promise<void> {
  await sendInput(page, 'Input.dispatchMouseEvent', { type, ...toWindowPoint(page, point), ...options });
}

function toWindowPoint(page: Page, { x, y }: Point): Point {
  const { x: left, y: top } = page.window?.views.find(view => view.page === page)?.getBounds() ?? {
    x: 0,
    y: 0,
  };
  const zoom = page.zoomFactor;
  return { x: left + x * zoom, y: top + y * zoom };
}

async function sendKey(
  page: Page,
  params: Omit<Protocol.Input.DispatchKeyEventRequest, 'type'>,
): Promise<void> {
  const send = (event: Pick<Protocol.Input.DispatchKeyEventRequest, 'type' | 'text'>) =>
    sendInput(page, 'Input.dispatchKeyEvent', { ...params, ...event });
  await send({ type: params.text ? 'keyDown' : 'rawKeyDown' });
  await send({ type: 'keyUp', text: undefined });
}

async function sendInput<Method extends `Input.${string}` & keyof EngineCalls>(
  page: Page,
  method: Method,
  ...params: EngineCalls[Method]['paramsType']
): Promise<void> {
  const { host } = await (page as ShellPage).whenSeated();
  await within(host.session.send(method, ...params), ANSWER_LIMIT_MS);
}

/** Crashes the page's process, which can't answer the command. */
export function crashPage(page: Page): void {
  (page as ShellPage).session?.send('Page.crash').catch(() => {});
}

/** Crashes the browser, and with it all windows. */
export async function crashBrowser(page: Page): Promise<void> {
  const { host } = await (page as ShellPage).whenSeated();
  let { session } = host as { session: EngineSession };
  while (session.parent) session = session.parent;
  session.send('Browser.crash').catch(() => {});
}
