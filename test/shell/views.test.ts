import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from 'vitest';
import { click, hover, pressKey, typeText } from '../../driver/input';
import type { ShellPage } from '../../src/shell/pages/page';
import type { Page, Picture, View, Window } from '../../src/shell/types';
import { type RealShell, startRealShell } from '../support/real-shell';

let real: RealShell;
let window: Window;

beforeAll(async () => {
  real = await startRealShell(undefined, [['disable-web-security', '']]);
  window = real.shell.windows.create({ width: 600, height: 400 });
  await window.page.loadURL(real.servePage('<body style="background: rgb(255, 0, 0)">'));
});
afterAll(() => real[Symbol.asyncDispose]());
// The views of a test that failed would lie over those of the next one.
beforeEach(() => {
  for (const view of [...window.views]) view.destroy();
});

const colorHtml = (color: string) => `<body style="margin: 0; background: ${color}" onclick="clicked = true">
  <input style="position: absolute; left: 10px; top: 10px"><script>born = Math.random(); clicked = false</script>`;

const WHOLE_WINDOW = { x: 0, y: 0, width: 600, height: 400 };

async function addView(html: string, bounds = WHOLE_WINDOW, options = {}, host?: string): Promise<View> {
  const view = real.shell.windows.createView(options);
  view.setBounds(bounds);
  window.addView(view);
  await view.page.loadURL(real.servePage(html, host ?? `v${view.id}.localhost`));
  return view;
}

/**
 * The student goes on typing while a page opens. On a busy computer, that takes longer than the three seconds for which
 * the client waits for the next letter.
 */
async function typeMeanwhile<T>(page: Page, whenOpen: Promise<T>): Promise<T> {
  let isOpen = false;
  const whenDone = whenOpen.finally(() => {
    isOpen = true;
  });
  while (!isOpen) await Promise.all([typeText(page, 'o'), delay(200)]);
  return whenDone;
}

/** The colour of a picture at a point, as "r,g,b". A page decodes the picture. */
async function colorAt(picture: Picture, x: number, y: number): Promise<string> {
  const data = Buffer.from(await picture.toPNG()).toString('base64');
  return window.page.executeJavaScript(`(async () => {
    const image = await createImageBitmap(await (await fetch('data:image/png;base64,${data}')).blob());
    const canvas = new OffscreenCanvas(image.width, image.height).getContext('2d');
    canvas.drawImage(image, 0, 0);
    return [...canvas.getImageData(${x}, ${y}, 1, 1).data.slice(0, 3)].join();
  })()`);
}
const RED = '255,0,0';
const GREEN = '0,255,0';
const BLUE = '0,0,255';

test('ids rise from 1, and a window has the id of its page', () => {
  const view = real.shell.windows.createView();
  const secondWindow = real.shell.windows.create({ show: false });
  expect([window.id, view.id, secondWindow.id]).toEqual([1, 2, 3]);
  expect(secondWindow.page.id).toBe(secondWindow.id);
  expect(real.shell.windows.pageById(view.id)).toBe(view.page);
  expect(real.shell.windows.all()).toEqual([window, secondWindow]);
  secondWindow.destroy();
  view.destroy();
  expect(real.shell.windows.all()).toEqual([window]);
  expect(real.shell.windows.pageById(view.id)).toBeNull();
});

test('views are drawn in their order, and a page is captured without the views above it', async () => {
  const green = await addView(colorHtml('rgb(0, 255, 0)'));
  const blue = await addView(colorHtml('rgb(0, 0, 255)'), { x: 100, y: 100, width: 600, height: 400 });
  // A busy computer draws a page some time after it has loaded.
  const waitForColor = (color: string) =>
    expect.poll(async () => colorAt(await window.capture(), 300, 200)).toBe(color);
  await waitForColor(BLUE);
  window.raiseView(green);
  await waitForColor(GREEN);
  window.raiseView(blue);
  await waitForColor(BLUE);
  const pictures = await Promise.all([green.page.capture(), window.page.capture(), window.capture()]);
  expect(await Promise.all(pictures.map(picture => colorAt(picture, 300, 200)))).toEqual([GREEN, RED, BLUE]);
  const part = await blue.page.capture({ x: 50, y: 50, width: 20, height: 10 });
  expect(part.size).toEqual({ width: 20, height: 10 });
  await waitForColor(BLUE);
  blue.setVisible(false);
  await waitForColor(GREEN);
  const jpeg = await (await window.capture()).toJPEG(80);
  expect(Buffer.from(jpeg.subarray(0, 3)).toString('hex')).toBe('ffd8ff');
  green.destroy();
  blue.destroy();
  await waitForColor(RED);
  expect(() => window.raiseView(blue)).toThrow();
});

test('a transparent view shows what lies below and lets clicks through when asked', async () => {
  const lowerView = await addView(colorHtml('rgb(0, 255, 0)'));
  const glassView = await addView(colorHtml('transparent'), undefined, { transparent: true });
  expect(await colorAt(await window.capture(), 300, 200)).toBe(GREEN);
  const readClicked = () =>
    Promise.all([lowerView, glassView].map(view => view.page.executeJavaScript('clicked')));
  await click(lowerView.page, { x: 300, y: 200 });
  expect(await readClicked()).toEqual([false, true]);
  glassView.setClickThrough(true);
  await click(lowerView.page, { x: 300, y: 200 });
  expect(await readClicked()).toEqual([true, true]);
  lowerView.destroy();
  glassView.destroy();
});

test('typing reaches the view that was clicked, which then has the focus', async () => {
  const left = await addView(colorHtml('white'), { x: 0, y: 0, width: 300, height: 400 });
  const right = await addView(colorHtml('white'), { x: 300, y: 0, width: 300, height: 400 });
  const readValue = (view: View) => view.page.executeJavaScript(`document.querySelector('input').value`);
  await click(left.page, { x: 20, y: 20 });
  await typeText(left.page, 'Übung 一');
  await click(right.page, { x: 20, y: 20 });
  await typeText(right.page, 'b');
  expect([await readValue(left), await readValue(right)]).toEqual(['Übung 一', 'b']);
  await expect.poll(() => [left.page.isFocused(), right.page.isFocused()]).toEqual([false, true]);
  // When the view with the focus vanishes, typing goes on in the view before, at the same place and without a click.
  right.setBounds({ x: 0, y: 0, width: 0, height: 0 });
  await expect.poll(() => left.page.isFocused()).toBe(true);
  await typeText(left.page, '!');
  expect(await readValue(left)).toBe('Übung 一!');
  left.destroy();
  right.destroy();
  await expect.poll(() => window.page.isFocused()).toBe(true);
});

test('when a dialog closes, the student goes on typing where he was, also in a nested frame', async () => {
  const { page } = await addView(`<input><br><iframe srcdoc="<input>"></iframe>`);
  const findCursor = () =>
    page.executeJavaScript(
      `[document, frames[0].document].map(page => page.hasFocus() && page.activeElement.localName)`,
    );
  const field = { at: { x: 40, y: 20 }, cursor: ['input', false] };
  const fieldInFrame = { at: { x: 40, y: 55 }, cursor: ['iframe', 'input'] };
  for (const typedIn of [[fieldInFrame], [fieldInFrame, field]]) {
    const dialog = await addView(colorHtml('white'), { ...WHOLE_WINDOW, x: 300, y: 200 });
    for (const { at } of typedIn) {
      await click(page, at);
      await click(dialog.page, { x: 20, y: 20 });
      await expect
        .poll(async () => [dialog.page.isFocused(), ...(await findCursor())])
        .toEqual([true, false, false]);
    }
    dialog.destroy();
    await expect.poll(findCursor).toEqual(typedIn.at(-1)!.cursor);
  }
});

test.each(['hidden', 'one pixel large'])('the Tab key does not lead into a view that is %s', async how => {
  const visibleView = await addView(colorHtml('white'), { ...WHOLE_WINDOW, width: 300 });
  const unseenView = await addView(
    colorHtml('white'),
    how === 'hidden' ? WHOLE_WINDOW : { ...WHOLE_WINDOW, width: 1, height: 1 },
  );
  unseenView.setVisible(how !== 'hidden');
  const nextView = await addView(colorHtml('white'), { ...WHOLE_WINDOW, x: 300 });
  await click(visibleView.page, { x: 20, y: 20 });
  await pressKey(visibleView.page, 'Tab');
  await expect.poll(() => nextView.page.executeJavaScript('document.hasFocus()')).toBe(true);
});

test('a click into a view does not first put the cursor back, which would break the input of Chinese', async () => {
  const left = await addView(colorHtml('white'), { x: 0, y: 0, width: 300, height: 400 });
  const right = await addView(colorHtml('white'), { x: 300, y: 0, width: 300, height: 400 });
  await click(left.page, { x: 20, y: 20 });
  await click(right.page, { x: 20, y: 20 });
  await left.page.executeJavaScript(`fields = 0; document.querySelector('input').onfocus = () => fields++`);
  await click(left.page, { x: 200, y: 200 });
  expect(await left.page.executeJavaScript('fields')).toBe(0);
  left.destroy();
  right.destroy();
});

test('a page that opens leaves the keyboard to the view in which the student is typing', async () => {
  const typingView = await addView(colorHtml('white'), { x: 0, y: 0, width: 300, height: 400 });
  await click(typingView.page, { x: 20, y: 20 });
  await typeText(typingView.page, 'wo');
  const fieldHtml = `<input autofocus><script>
    const field = document.querySelector('input');
    field.focus();
    field.select();
    hasCursor = document.activeElement === field;
  </script>`;
  const whenOpened = addView(fieldHtml, { x: 300, y: 0, width: 300, height: 400 });
  const otherView = await typeMeanwhile(typingView.page, whenOpened);
  await typeText(typingView.page, 'men');
  expect(await typingView.page.executeJavaScript(`document.querySelector('input').value`)).toMatch(
    /^wo+men$/,
  );
  // After Enter, the next page gets the keyboard.
  await typeText(typingView.page, '\n');
  const opensWithCursor = async () => {
    await otherView.page.loadURL(real.servePage(fieldHtml));
    return otherView.page.executeJavaScript('hasCursor');
  };
  await expect.poll(opensWithCursor).toBe(true);
  typingView.destroy();
  otherView.destroy();
});

test('a page that opens leaves the keyboard to a text editor, whose frame the page around it has written', async () => {
  const typingView = await addView(`<iframe></iframe><script>
    const text = frames[0].document;
    text.open();
    text.write('<input>');
    text.close();
  </script>`);
  await click(typingView.page, { x: 40, y: 30 });
  await typeText(typingView.page, 'wo');
  const fieldHtml = `<input><script>document.querySelector('input').focus()</script>`;
  await typeMeanwhile(typingView.page, addView(fieldHtml, { x: 300, y: 200, width: 300, height: 200 }));
  await typeText(typingView.page, 'men');
  expect(await typingView.page.executeJavaScript(`text.querySelector('input').value`)).toMatch(/^wo+men$/);
});

test("an exercise that is written into a frame hears none of the client's own messages", async () => {
  const view = await addView(`<iframe></iframe><script>
    heard = [];
    const listen = "<script>addEventListener('message', ({ data }) => parent.heard.push(data))</" + 'script>';
    frames[0].document.write(listen);
    frames[0].document.close();
  </script>`);
  window.removeView(view);
  window.addView(view);
  await view.page.executeJavaScript(`void frames[0].postMessage('its own')`);
  await expect.poll(() => view.page.executeJavaScript('heard')).toEqual(['its own']);
});

test('a frame with `autofocus` leaves the keyboard to the student, also if its `contentWindow` was read before it loaded', async () => {
  const typingView = await addView(colorHtml('white'), { x: 0, y: 0, width: 300, height: 400 });
  await click(typingView.page, { x: 20, y: 20 });
  await typeText(typingView.page, 'wo');
  const fieldUrl = real.servePage('<input autofocus onfocus="parent.taken = true">', 'school.localhost');
  const html = `<iframe src="${fieldUrl}"></iframe><script>taken = false; const kept = frames[0]</script>`;
  const whenOpened = addView(html, { x: 300, y: 0, width: 300, height: 400 }, {}, 'school.localhost');
  // The browser focuses the field shortly after the page has loaded.
  const { page } = await typeMeanwhile(
    typingView.page,
    whenOpened.then(view => delay(300, view)),
  );
  expect(await page.executeJavaScript('taken')).toBe(false);
});

test('the next question has the cursor if the one before has closed with its last letter', async () => {
  const firstView = await addView(colorHtml('white'));
  await click(firstView.page, { x: 20, y: 20 });
  await typeText(firstView.page, '4');
  firstView.destroy();
  await expect.poll(() => window.page.isFocused()).toBe(true);
  const nextView = await addView(`<input><script>document.querySelector('input').focus()</script>`);
  expect(await nextView.page.executeJavaScript('document.activeElement.localName')).toBe('input');
  nextView.destroy();
});

test('a student who looks long for the next letter of a Chinese word keeps the keyboard', async () => {
  const typingView = await addView(colorHtml('white'), { x: 0, y: 0, width: 300, height: 400 });
  await click(typingView.page, { x: 20, y: 20 });
  const { host } = await (window.page as ShellPage).whenSeated();
  const word = { text: 'ni h', selectionStart: 4, selectionEnd: 4 };
  await host.session.send('Input.imeSetComposition', word);
  await delay(3500);
  const fieldHtml = `<input><script>document.querySelector('input').focus()</script>`;
  const otherView = await addView(fieldHtml, { x: 300, y: 0, width: 300, height: 400 });
  await host.session.send('Input.insertText', { text: '你好' });
  expect(await typingView.page.executeJavaScript(`document.querySelector('input').value`)).toBe('你好');
  typingView.destroy();
  otherView.destroy();
});

test('a page that the student presses takes the keyboard at once, also right after a letter', async () => {
  const typingView = await addView(colorHtml('white'), { x: 0, y: 0, width: 300, height: 400 });
  // Search buttons and editors focus their field like this.
  const buttonHtml = `<input><div style="height: 300px" onmousedown="event.preventDefault(); document.querySelector('input').focus()">`;
  const otherView = await addView(buttonHtml, { x: 300, y: 0, width: 300, height: 400 });
  await click(typingView.page, { x: 20, y: 20 });
  await typeText(typingView.page, 'a');
  await click(otherView.page, { x: 50, y: 120 });
  await typeText(otherView.page, 'b');
  expect(await otherView.page.executeJavaScript(`document.querySelector('input').value`)).toBe('b');
  typingView.destroy();
  otherView.destroy();
});

test('a page to which a typed code leads gets the cursor into its first field', async () => {
  const fieldHtml = `<title>next</title><input><script>document.querySelector('input').focus()</script>`;
  const nextUrl = real.servePage(fieldHtml, 'next.localhost');
  const otherWindow = real.shell.windows.create({ width: 600, height: 400 });
  const { page } = otherWindow;
  await page.loadURL(
    real.servePage(`<input oninput="if (value.length === 4) location.href = '${nextUrl}'">`),
  );
  await click(page, { x: 20, y: 20 });
  await typeText(page, '2468');
  await expect.poll(() => page.title).toBe('next');
  await typeText(page, 'li');
  expect(await page.executeJavaScript(`document.querySelector('input').value`)).toBe('li');
  otherWindow.destroy();
});

test('the next field of a form gets the keyboard from the one before, also if each is in a frame of its own', async () => {
  const nextHtml = `<input onfocus="parent.postMessage(1, '*')"><script>onmessage = () => document.querySelector('input').focus()</script>`;
  const fields = [`<input oninput="value.length === 4 && parent.frames[1].postMessage(1, '*')">`, nextHtml];
  const frames = fields.map(
    (html, index) => `<iframe src="${real.servePage(html, `field${index}.localhost`)}"></iframe>`,
  );
  const { page } = await addView(
    `${frames.join('')}<script>reached = false; onmessage = () => reached = true</script>`,
  );
  await click(page, { x: 40, y: 25 });
  await typeText(page, '2468');
  await expect.poll(() => page.executeJavaScript('reached')).toBe(true);
});

test('a view that is taken out and put back keeps its page; in another window it starts again', async () => {
  const view = await addView(colorHtml('white'));
  const readBorn = () => view.page.executeJavaScript('born');
  const firstBorn = await readBorn();
  window.removeView(view);
  expect(view.page.window).toBeNull();
  expect(await readBorn()).toBe(firstBorn);
  window.addView(view);
  expect(await readBorn()).toBe(firstBorn);

  const otherWindow = real.shell.windows.create({ width: 300, height: 300 });
  const whenLoaded = new Promise<void>(resolve => view.page.once('did-finish-load', resolve));
  window.removeView(view);
  otherWindow.addView(view);
  await whenLoaded;
  expect(await readBorn()).not.toBe(firstBorn);
  expect(view.page.window).toBe(otherWindow);
  otherWindow.destroy();
  expect(view.isDestroyed).toBe(false);
  window.addView(view);
  await expect.poll(() => readBorn().catch(() => undefined)).toBeTypeOf('number');
  view.destroy();
});

test('a script that waits for a page runs in it, also if that moves to another window meanwhile', async () => {
  const view = await addView('');
  const { hooks } = real.shell.network;
  hooks.onBeforeRequest(() => new Promise(() => {}));
  const whenLoaded = view.page.loadURL(real.servePage('<title>there</title>'));
  await expect.poll(() => (view.page as ShellPage).isWaitingForDocument).toBe(true);
  const whenRun = view.page.executeJavaScript('document.title');
  hooks.onBeforeRequest(null);
  const otherWindow = real.shell.windows.create({ width: 300, height: 300 });
  otherWindow.addView(view);
  expect(await whenRun).toBe('there');
  await whenLoaded;
  otherWindow.destroy();
  view.destroy();
});

test('a page whose address has a fragment is loaded anew by a reload, also after one that the server did not answer', async () => {
  const view = await addView('<title>new</title><script>const history = []</script>');
  await view.page.loadURL(`${view.page.url}#lesson`);
  await view.page.executeJavaScript(`document.title = 'old'`);
  const { hooks } = real.shell.network;
  hooks.onBeforeRequest(() => new Promise(() => {}));
  view.page.reload();
  await expect.poll(() => (view.page as ShellPage).isWaitingForDocument).toBe(true);
  hooks.onBeforeRequest(null);
  view.page.reload();
  await expect.poll(() => view.page.executeJavaScript('document.title')).toBe('new');
  expect(view.page.url).toMatch(/#lesson$/);
  view.destroy();
});

test('a reload does not send the form again that has led to a page', async () => {
  const view = await addView('<form method="post"></form>');
  const methods: string[] = [];
  real.shell.network.hooks.onBeforeRequest(({ method }) => {
    methods.push(method);
    return {};
  });
  await view.page.executeJavaScript(`document.forms[0].submit()`);
  await expect.poll(() => methods).toEqual(['POST']);
  await view.page.executeJavaScript(`location.hash = 'thanks'`);
  view.page.reload();
  await expect.poll(() => methods).toEqual(['POST', 'GET']);
  real.shell.network.hooks.onBeforeRequest(null);
  view.destroy();
});

test('history.go in a page does not affect the view over it', async () => {
  const stepsHtml = `<script>for (const step of ['#a', '#b']) history.pushState(step, '', step)</script>`;
  const startUrl = window.page.url;
  await window.page.loadURL(real.servePage(`<title>steps</title>${stepsHtml}`));
  const view = await addView(stepsHtml);
  const goInHistory = async (distance: number) => {
    await window.page.executeJavaScript(`history.go(${distance})`);
    await new Promise(resolve => setTimeout(resolve, 100));
    return Promise.all([window.page, view.page].map(page => page.executeJavaScript('history.state')));
  };
  expect(await goInHistory(-1)).toEqual(['#a', '#b']);
  expect(await goInHistory(1)).toEqual(['#b', '#b']);
  expect(await goInHistory(-2)).toEqual([null, '#b']);
  await goInHistory(-1);
  await expect.poll(() => window.page.url).toBe(startUrl);
  expect([window.page.canGoBack(), window.page.title]).toEqual([false, '']);
  view.destroy();
});

test.each([
  ['was released at once', () => Promise.resolve()],
  ['is still held', () => new Promise(() => {})],
])('a new view is drawn without delay if the picture of its window %s', async (_, whenShowable) => {
  window.keepPicture(whenShowable);
  await window.page.loadURL(real.servePage('<title>page</title>'));
  const startTime = performance.now();
  const view = await addView('text');
  await (view.page as ShellPage).whenFirstPictureDrawn;
  expect(performance.now() - startTime).toBeLessThan(3000);
  view.destroy();
  window.keepPicture(async () => {});
});

test('a page still gets clicks at once after it has saved a picture', async () => {
  window.keepPicture(() => new Promise<void>(resolve => window.page.once('dom-ready', resolve)));
  await window.page.loadURL(
    real.servePage(`<a download="a.png" href="${real.servePage('')}">a</a><script>
      clicks = 0;
      addEventListener('click', () => clicks++);
    </script>`),
  );
  await click(window.page, { x: 12, y: 15 });
  await delay(500);
  // Before it clicks, the driver waits for the window's next picture.
  const startTime = performance.now();
  await click(window.page, { x: 300, y: 200 });
  expect(performance.now() - startTime).toBeLessThan(3000);
  expect(await window.page.executeJavaScript('clicks')).toBe(2);
  window.keepPicture(async () => {});
});

test('clicks hit a page while pictures of a part of it are taken', async () => {
  await window.page.loadURL(
    real.servePage(`<body style="background: linear-gradient(90deg, rgb(0, 255, 0) 300px, rgb(0, 0, 255) 300px)"><script>
      clicks = [];
      addEventListener('click', ({ clientX }) => clicks.push(clientX));
    </script>`),
  );
  // Waits for the page's first paint: the engine drops earlier clicks.
  await hover(window.page, { x: 200, y: 200 });
  const part = { x: 290, y: 100, width: 20, height: 10 };
  const whenTaken = Promise.all(Array.from({ length: 5 }, () => window.page.capture(part)));
  let isTaken = false;
  whenTaken.finally(() => {
    isTaken = true;
  });
  const expected: number[] = [];
  // `click` would wait until the picture is taken.
  const { host } = await (window.page as ShellPage).whenSeated();
  while (!isTaken) {
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      const mouse = { x: 200, y: 200, button: 'left', clickCount: 1 } as const;
      await host.session.send('Input.dispatchMouseEvent', { type, ...mouse });
    }
    expected.push(200);
  }
  await expect.poll(() => window.page.executeJavaScript('clicks')).toEqual(expected);
  const [picture] = await whenTaken;
  expect([await colorAt(picture!, 5, 5), await colorAt(picture!, 15, 5)]).toEqual([GREEN, BLUE]);
});

test('a click on a view still hits it while the picture of the page below is taken', async () => {
  const view = await addView('<body><script>clicks = 0; onclick = () => clicks++</script>');
  await hover(view.page, { x: 200, y: 200 });
  let isTaken = false;
  const whenTaken = window.page.capture().finally(() => {
    isTaken = true;
  });
  const { host } = await (window.page as ShellPage).whenSeated();
  let sentCount = 0;
  for (; !isTaken; sentCount++) {
    for (const type of ['mousePressed', 'mouseReleased'] as const) {
      const mouse = { x: 200, y: 200, button: 'left', clickCount: 1 } as const;
      await host.session.send('Input.dispatchMouseEvent', { type, ...mouse });
    }
  }
  await whenTaken;
  await expect.poll(() => view.page.executeJavaScript('clicks')).toBe(sentCount);
});

test('keys and clicks between two pages do not select the whole window', async () => {
  const { host } = await (window.page as ShellPage).whenSeated();
  const expression = `document.activeElement.blur(); document.execCommand('selectAll'); getSelection().type`;
  const { result } = await host.session.send('Runtime.evaluate', { expression });
  expect(result.value).not.toBe('Range');
});

test('a file that is dropped on a file field is in it, and one dropped beside it is not shown', async () => {
  await window.page.loadURL(real.servePage('<title>page</title><input type="file">'));
  const { host } = await (window.page as ShellPage).whenSeated();
  await hover(window.page, { x: 40, y: 15 });
  const data = { items: [], files: [fileURLToPath(import.meta.url)], dragOperationsMask: 1 };
  for (const y of [200, 15]) {
    for (const type of ['dragEnter', 'dragOver', 'drop'] as const)
      await host.session.send('Input.dispatchDragEvent', { type, x: 40, y, data });
  }
  await expect
    .poll(() => window.page.executeJavaScript(`document.querySelector('input').files[0]?.name`))
    .toBe('views.test.ts');
});

test('history.back() leads through all that the student has seen', async () => {
  const { page } = await addView('list');
  const listUrl = page.url;
  const run = (code: string) => page.executeJavaScript(code);
  const lessonUrl = real.servePage('lesson', 'partner.localhost');
  const redirectUrl = real.servePage(`<script>location.href = '${lessonUrl}'</script>`, 'partner.localhost');
  await run(`void (location.href = '${redirectUrl}')`);
  await expect.poll(() => page.url).toBe(lessonUrl);
  await page.loadURL(lessonUrl);
  expect(await run('history.length')).toBe(2);
  // As pages do for a dialog that the back button closes.
  await run(`history.pushState('dialog', ''); history.back()`);
  await expect.poll(() => run('history.state')).toBe(null);
  const reportUrl = real.servePage('report');
  // A link to "#" adds a step after its own script has asked for the one before. Many pages give the number as text.
  const linkUrl = real.servePage(`<a href="#" onclick="history.go('-1')">back</a>`);
  await run(`void (location.href = '${linkUrl}')`);
  await expect.poll(() => run('document.links.length').catch(() => 0)).toBe(1);
  await run('document.links[0].click()');
  await expect.poll(() => page.url).toBe(lessonUrl);
  await run(`location.hash = 'first'; location.hash = 'second'; void (location.href = '${reportUrl}')`);
  await expect.poll(() => page.url).toBe(reportUrl);
  for (const url of [`${lessonUrl}#second`, `${lessonUrl}#first`, lessonUrl, listUrl]) {
    await run('history.back()');
    await expect.poll(() => page.url).toBe(url);
  }
});

test('a double-click on "back" leads one page back', async () => {
  const { page } = await addView('home');
  const homeUrl = page.url;
  const run = (code: string) => page.executeJavaScript(code);
  let answerDelayMs = 0;
  const server = createServer(async (_, response) => {
    await delay(answerDelayMs);
    response.setHeader('content-type', 'text/html').end('list');
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  const listUrl = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  await run(`void (location.href = '${listUrl}')`);
  await expect.poll(() => page.url).toBe(listUrl);
  answerDelayMs = 1000;
  const lessonUrl = real.servePage('<a href="#" onclick="history.back()">back</a>');
  // A busy page answers both clicks at once.
  const twoStepsScript = 'history.back(); history.back()';
  for (const script of [
    twoStepsScript,
    'document.links[0].click(); setTimeout(() => document.links[0].click(), 300)',
  ]) {
    await run(`void (location.href = '${lessonUrl}')`);
    await expect.poll(() => page.url).toBe(lessonUrl);
    await run(script);
    await expect.poll(() => run('document.body.innerText')).toBe('list');
  }
  await run('history.back()');
  await expect.poll(() => page.url).toBe(homeUrl);
});

test('after history.back() a list is scrolled to where it was', async () => {
  await window.page.loadURL(real.servePage('<body style="height: 5000px">'));
  await window.page.executeJavaScript(`scrollTo(0, 1500); history.pushState('', '', '#lesson'); scrollTo(0, 0);
    history.back()`);
  await expect.poll(() => window.page.executeJavaScript('scrollY')).toBe(1500);
});

test('a page can observe what will soon scroll into view', async () => {
  const { page } = await addView('<p style="position: absolute; top: 900px">picture');
  const checkSightScript = (margin: string) => `new Promise(done =>
    new IntersectionObserver(([{ isIntersecting }]) => done(isIntersecting), { ${margin}: '600px' })
      .observe(document.querySelector('p')))`;
  expect(await page.executeJavaScript(checkSightScript('rootMargin'))).toBe(true);
  expect(await page.executeJavaScript(checkSightScript('scrollMargin'))).toBe(true);
});

test('a lazy picture is loaded when the student scrolls to it, and one that a list adds there', async () => {
  const pictureHtml = `<img loading="lazy" width="9" height="9" src="${real.servePage('')}" onerror="asked += 1">`;
  const { page } = await addView(`<script>asked = 0</script>
    <div id="list" style="height: 300px; overflow: auto"><p style="height: 5000px"></p>${pictureHtml}</div>`);
  expect(await page.executeJavaScript('asked')).toBe(0);
  await page.executeJavaScript('list.scrollTop = 5000');
  await expect.poll(() => page.executeJavaScript('asked')).toBe(1);
  await page.executeJavaScript(`list.insertAdjacentHTML('beforeend', \`${pictureHtml}\`)`);
  await expect.poll(() => page.executeJavaScript('asked')).toBe(2);
  // As some scripts do with each picture that comes near.
  await page.executeJavaScript('void list.append((late = new Image()))');
  await page.executeJavaScript(
    `late.onerror = () => (asked += 1); late.loading = 'lazy'; late.src = '${real.servePage('')}'`,
  );
  await expect.poll(() => page.executeJavaScript('asked')).toBe(3);
});

test('a lazy picture appears in a frame as high as its page', async () => {
  const pictureHtml = `<img loading="lazy" width="9" height="9" src="${real.servePage('')}" onerror="parent.asked = true">`;
  const { page } = await addView(
    `<iframe height="6000" srcdoc='<p style="height: 5000px"></p>${pictureHtml}'></iframe>`,
  );
  await page.executeJavaScript('scrollTo(0, 5000)');
  await expect.poll(() => page.executeJavaScript('globalThis.asked')).toBe(true);
});

test('a page that begins a download while it loads still finishes loading', async () => {
  const { page } = await addView(`<script>location.href = 'data:application/zip,'</script>`);
  expect([page.isLoading, await page.executeJavaScript('1')]).toEqual([false, 1]);
});

test('a form that is sent with Shift and Enter is answered in its page', async () => {
  const answerUrl = real.servePage('<title>answer</title>');
  await window.page.loadURL(
    real.servePage(`<form action="${answerUrl}"><input autofocus name="word"><button>`),
  );
  await click(window.page, { x: 40, y: 15 });
  await pressKey(window.page, 'Enter', 'shift');
  await expect.poll(() => window.page.title).toBe('answer');
});

test('history.back() in a nested frame leaves the other pages of the window where they are', async () => {
  await window.page.loadURL(real.servePage('<title>first</title>'));
  await window.page.loadURL(real.servePage('<title>second</title>'));
  await window.page.executeJavaScript(`globalThis.heard = 0;
    addEventListener('popstate', () => heard++); history.pushState('#a', '', '#a'); history.pushState('#b', '', '#b')`);
  const view = await addView('<title>game</title><iframe></iframe>');
  for (let step = 0; step < 3; step += 1) {
    await view.page.executeJavaScript('void frames[0].history.go(-1)');
    await new Promise(resolve => setTimeout(resolve, 300));
  }
  expect(
    await window.page.executeJavaScript('[document.title, history.state, location.hash, heard]'),
  ).toEqual(['second', '#b', '#b', 0]);
  expect([window.page.isLoading, view.page.title]).toEqual([false, 'game']);
  view.destroy();
});

test('a menu leads the frame beside it', async () => {
  const host = 'old.localhost';
  const menuUrl = real.servePage(
    `<base target="main"><a href="${real.servePage('next', host)}">next</a>`,
    host,
  );
  const framesHtml = `<frameset><frame src="${menuUrl}"><frame name="main"></frameset>`;
  const { page } = await addView(framesHtml, WHOLE_WINDOW, {}, host);
  await page.executeJavaScript('frames[0].document.links[0].click()');
  await expect.poll(() => page.executeJavaScript('frames.main.document.body.innerText')).toBe('next');
});

test.each([
  '<a target="_parent" href="NEXT">on</a>',
  `<a href="#" onclick="parent.location = 'NEXT'">on</a>`,
])("in a partner's page, a page of a lesson leads the frame around it by %s", async link => {
  const host = 'old.localhost';
  const nextUrl = real.servePage(`<script>parent.postMessage('next', '*')</script>`, host);
  const clickHtml = '<script>onload = () => document.links[0].click()</script>';
  const innerUrl = real.servePage(link.replace('NEXT', nextUrl) + clickHtml, host);
  const lessonUrl = real.servePage(`<iframe src="${innerUrl}"></iframe>`, host);
  const partnerHtml = `<script>onmessage = ({ data }) => { heard = data; }</script><iframe src="${lessonUrl}"></iframe>`;
  const { page } = await addView(partnerHtml);
  await expect.poll(() => page.executeJavaScript('globalThis.heard')).toBe('next');
});

test('a menu in a nested frame stays when its script navigates another frame', async () => {
  const host = 'old.localhost';
  const menuUrl = real.servePage(
    `<a href="#" onclick="parent.parent.main.location = 'about:blank'">on</a>`,
    host,
  );
  const aroundUrl = real.servePage(`<iframe src="${menuUrl}"></iframe>`, host);
  const { page } = await addView(
    `<iframe src="${aroundUrl}"></iframe><iframe name="main"></iframe>`,
    WHOLE_WINDOW,
    {},
    host,
  );
  await page.executeJavaScript('frames[0].frames[0].document.links[0].click()');
  await delay(300);
  expect(await page.executeJavaScript('frames[0].frames[0].location.href')).toBe(`${menuUrl}#`);
});

test('a frame of a neighbouring host, whose `contentWindow` was read before it loaded, reaches the top window', async () => {
  const frameUrl = real.servePage(
    `<script>navigator.serviceWorker.getRegistration().then(() => top.postMessage('finished', '*'))</script>`,
    'player.school.localhost',
  );
  const html = `<body><script>
    onmessage = ({ data }) => { heard = data; };
    const frame = document.createElement('iframe');
    frame.src = '${frameUrl}';
    document.body.append(frame);
    const player = frame.contentWindow;
  </script>`;
  const { page } = await addView(html, WHOLE_WINDOW, {}, 'school.localhost');
  await expect.poll(() => page.executeJavaScript('globalThis.heard')).toBe('finished');
});

test('a frame of a neighbouring host, whose `contentWindow` was read before it loaded, can save as it is removed', async () => {
  const frameUrl = real.servePage(
    `<script>addEventListener('unload', () => parent.postMessage('saved', '*'))</script>`,
    'player.school.localhost',
  );
  const html = `<iframe src="${frameUrl}"></iframe><script>
    const player = frames[0];
    onmessage = ({ data }) => { heard = data; };
  </script>`;
  const { page } = await addView(html, WHOLE_WINDOW, {}, 'school.localhost');
  await page.executeJavaScript(`document.querySelector('iframe').remove()`);
  await expect.poll(() => page.executeJavaScript('globalThis.heard')).toBe('saved');
});

test('a view that is in no window yet loads even if another window closes meanwhile', async () => {
  for (const waitMs of [0, 5, 15, 30]) {
    const otherWindow = real.shell.windows.create();
    await otherWindow.page.loadURL(real.servePage('other'));
    const view = real.shell.windows.createView();
    const whenLoaded = view.page.loadURL(real.servePage('<title>there</title>', 'waiting.localhost'));
    await new Promise(resolve => setTimeout(resolve, waitMs));
    otherWindow.destroy();
    await whenLoaded;
    window.addView(view);
    await expect.poll(() => view.page.title).toBe('there');
    view.destroy();
  }
});

test('the load of a view ends when the view is closed, at whatever moment', async () => {
  for (let waitMs = 0; waitMs < 60; waitMs += 2) {
    const view = real.shell.windows.createView({});
    window.addView(view);
    const whenLoaded = view.page.loadURL(real.servePage('', 'closed.localhost')).catch(() => {});
    await delay(waitMs);
    view.destroy();
    expect(await Promise.race([whenLoaded, delay(5000, 'for ever')]), `after ${waitMs} ms`).toBeUndefined();
  }
});

test('an animation keeps its pace while another page of its site moves, too', async () => {
  const movingHtml = `<script>
    const times = [];
    const step = time => (times.push(time), requestAnimationFrame(step));
    requestAnimationFrame(step);
  </script>`;
  const leftHalf = { ...WHOLE_WINDOW, width: 300 };
  const game = await addView(movingHtml, leftHalf, {}, 'games.localhost');
  await addView(movingHtml, { ...leftHalf, x: 300 }, {}, 'games.localhost');
  await game.page.executeJavaScript('times.length = 0');
  await expect.poll(() => game.page.executeJavaScript('times.length')).toBeGreaterThan(20);
  expect(await game.page.executeJavaScript('times.length - new Set(times).size')).toBe(0);
});

test('the window stays in its place when a view focuses a field beyond the edge', async () => {
  const lowView = await addView(colorHtml('blue'), { ...WHOLE_WINDOW, y: 350 });
  await lowView.page.executeJavaScript(`{
    const field = document.querySelector('input');
    field.style.top = '300px';
    field.focus();
  }`);
  await lowView.page.executeJavaScript('new Promise(done => setTimeout(done, 100))');
  expect(await colorAt(await window.capture(), 300, 200)).not.toBe(BLUE);
});

test('a view is resized with its window, and keeps running without any size', async () => {
  const view = await addView(colorHtml('white'), { x: 100, y: 0, width: 500, height: 400 });
  view.setAutoResize({ width: true, height: true });
  window.setSize(800, 500);
  expect(view.getBounds()).toEqual({ x: 100, y: 0, width: 700, height: 500 });
  await expect.poll(() => view.page.executeJavaScript('[innerWidth, innerHeight]')).toEqual([700, 500]);
  view.setBounds({ x: -499, y: 0, width: 0, height: 0 });
  const countTicksScript = `new Promise(done => { let n = 0; setInterval(() => ++n === 20 && done(n), 10); })`;
  expect(await view.page.executeJavaScript(countTicksScript)).toBe(20);
  window.setSize(600, 400);
  view.destroy();
});

test('zoom and inserted style sheets change the page, and the style sheets can be removed', async () => {
  const view = await addView(`${colorHtml('white')}<p style="width: 50px">`);
  view.page.zoomFactor = 2;
  await expect.poll(() => view.page.executeJavaScript('[innerWidth, devicePixelRatio]')).toEqual([300, 2]);
  await click(view.page, { x: 20, y: 20 });
  expect(await view.page.executeJavaScript('document.activeElement.tagName')).toBe('INPUT');
  const readWidth = () => view.page.executeJavaScript(`getComputedStyle(document.querySelector('p')).width`);
  const key = await view.page.insertCSS('p { width: 70px !important }');
  expect(await readWidth()).toBe('70px');
  await view.page.removeInsertedCSS(key);
  expect(await readWidth()).toBe('50px');
  view.destroy();
});

test("the process id of a page is known after the page's first request", async () => {
  const askingHtml = '<script>fetch("/")</script>';
  const views = [await addView(askingHtml), await addView(askingHtml)];
  const pids = await Promise.all(views.map(({ page }) => page.getOSProcessId()));
  const { processInfo } = await real.engine.browser.send('SystemInfo.getProcessInfo');
  const renderers = processInfo.filter(
    ({ id, type }: { id: number; type: string }) => type === 'renderer' && pids.includes(id),
  );
  expect(renderers).toHaveLength(2);
  for (const view of views) view.destroy();
});

test('about:blank loads like any other page, and its process id is known', async () => {
  const view = real.shell.windows.createView();
  await view.page.loadURL('about:blank');
  expect(await view.page.executeJavaScript('document.body.innerHTML')).toBe('');
  expect(view.page.url).toBe('about:blank');
  expect(await view.page.getOSProcessId()).toBeGreaterThan(0);
  view.destroy();
});

test('a hundred views that were opened and closed leave no pages behind', async () => {
  for (let round = 0; round < 5; round++) {
    const html = '<title>one of many</title>';
    const whenViewsOpen = Array.from({ length: 20 }, () => addView(html, WHOLE_WINDOW, {}, 'many.localhost'));
    for (const view of await Promise.all(whenViewsOpen)) view.destroy();
  }
  expect(real.shell.windows.pages().map(({ id }) => id)).toEqual([window.id]);
  const countTargets = async () => (await real.engine.browser.send('Target.getTargets')).targetInfos.length;
  // The window and its own page.
  await expect.poll(countTargets).toBe(2);
});

test.each(['taken out of the window', 'given no size'])(
  'an element that asks for full screen fills window and screen, until its view is %s',
  async how => {
    const bounds = { x: 100, y: 100, width: 200, height: 100 };
    const view = await addView(
      `<style>#film:fullscreen { color: rgb(0, 255, 0) }</style>
     <div style="transform: scale(0.5); overflow: hidden; width: 50px"><div id="film">Film</div></div>`,
      bounds,
    );
    await view.page.executeJavaScript('film.requestFullscreen()', true);
    const measureFilm = () =>
      view.page.executeJavaScript(`(() => {
      const { x, y, width, height } = film.getBoundingClientRect();
      return { place: [x, y, width, height], size: [innerWidth, innerHeight], color: getComputedStyle(film).color };
    })()`);
    // On a busy computer the window gets its full size only after the page has been told of it.
    await expect.poll(measureFilm).toEqual({
      place: [0, 0, 1920, 1080],
      size: [1920, 1080],
      color: 'rgb(0, 255, 0)',
    });
    if (how === 'given no size') view.setBounds({ ...bounds, width: 0, height: 0 });
    else window.removeView(view);
    await expect.poll(() => window.getSize()).toEqual({ width: 600, height: 400 });
    // When it is shown again, it must not cover the rest of the window.
    view.setBounds(bounds);
    window.addView(view);
    await expect.poll(measureFilm).toMatchObject({ size: [200, 100], color: 'rgb(0, 0, 0)' });
    view.destroy();
  },
);

test('a film that fills the screen covers the views around it, but no dialog, and no question that comes later', async () => {
  const leftCorner = { x: 0, y: 0, width: 100, height: 100 };
  const film = await addView(colorHtml('rgb(0, 0, 255)'), leftCorner);
  await addView(colorHtml('rgb(255, 0, 0)'));
  const dialog = await addView(colorHtml('rgb(0, 255, 0)'), { ...leftCorner, x: 200 });
  dialog.stayOnTop();
  await film.page.executeJavaScript('document.body.requestFullscreen()', true);
  const readColors = async () => {
    const picture = await window.capture();
    return Promise.all([50, 250].map(x => colorAt(picture, x, 50)));
  };
  await expect.poll(readColors).toEqual([BLUE, GREEN]);
  await addView(colorHtml('rgb(255, 0, 0)'), leftCorner);
  await expect.poll(readColors).toEqual([RED, GREEN]);
});

test('a page and its frames are told when their view or window is hidden or shown', async () => {
  const onVisibilityChange = "document.addEventListener('visibilitychange', () =>";
  const [innerUrl, keptUrl] = ['inner.localhost', 'school.localhost'].map(host =>
    real.servePage(
      `<script>${onVisibilityChange} parent.postMessage('inner ' + document.visibilityState, '*'))</script>`,
      host,
    ),
  );
  // The client's scripts in the second frame begin in its first, empty document, because the page asks for its window early.
  const html = `<iframe src="${innerUrl}"></iframe><iframe src="${keptUrl}"></iframe><script>
    heard = [];
    ${onVisibilityChange} heard.push('outer ' + document.visibilityState));
    addEventListener('message', ({ data }) => heard.push(data));
    const early = frames[1];
  </script>`;
  const view = await addView(html, WHOLE_WINDOW, {}, 'school.localhost');
  const readMessages = () => view.page.executeJavaScript('heard.sort()');
  const steps: [() => void, state: string][] = [
    [() => window.removeView(view), 'hidden'],
    [() => window.addView(view), 'visible'],
    [() => window.hide(), 'hidden'],
    [() => window.show(), 'visible'],
  ];
  for (const [change, state] of steps) {
    await view.page.executeJavaScript('void (heard = [])');
    change();
    await expect.poll(readMessages).toEqual([`inner ${state}`, `inner ${state}`, `outer ${state}`]);
  }
  view.destroy();
});
