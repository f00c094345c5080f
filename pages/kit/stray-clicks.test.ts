import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { ignoreStrayClicks } from './stray-clicks';

let page: EventTarget;
let pressedNames: string[];
let now: number;
/** What lies where the last click was. */
let elementAtLastClick: unknown;
beforeEach(() => {
  page = new EventTarget();
  elementAtLastClick = null;
  vi.stubGlobal('document', { elementFromPoint: () => elementAtLastClick });
  now = 0;
  vi.spyOn(performance, 'now').mockImplementation(() => now);
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  ignoreStrayClicks();
  pressedNames = [];
  const receive = ({ target }: Event) => pressedNames.push((target as unknown as { name: string }).name);
  for (const type of ['click', 'keydown']) page.addEventListener(type, receive);
});
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

function createControl(name: string, isSwitch = false) {
  const element = {
    name,
    matches: () => isSwitch,
    closest: () => element,
    contains: (other: unknown) => other === element,
  };
  return element;
}
type Target = { name: string; closest: () => unknown };

function send(type: string, target: Target, timeStamp: number, fields: object): void {
  const event = Object.assign(new Event(type), fields);
  Object.defineProperties(event, { target: { value: target }, timeStamp: { value: timeStamp } });
  now = Math.max(now, timeStamp);
  page.dispatchEvent(event);
}
/** `detail` is the browser's count, `screenX` the pointer's place. */
function click(target: Target, timeStamp: number, detail = 1, screenX = 0): void {
  for (const type of ['pointerdown', 'mousedown', 'click'])
    send(type, target, timeStamp, { detail, screenX, screenY: 0 });
}

test('quick clicks on a new control are ignored until the student has seen it', () => {
  const [start, option] = [createControl('start'), createControl('option')];
  click(start, 5000);
  click({ name: 'beside the controls', closest: () => null }, 5200, 2);
  click(option, 5400, 3);
  click(option, 5800, 3);
  expect(pressedNames).toEqual(['start']);
  click(option, 6200, 3);
  click({ name: 'picture in the option', closest: () => option }, 6600, 3);
  click(start, 6700, 1, 90);
  expect(pressedNames).toEqual(['start', 'option', 'picture in the option', 'start']);
});

test('two clicks are a double click even if the hand has moved so far that the browser counts them singly', () => {
  click(createControl('start'), 5000);
  click(createControl('option'), 5200, 1, 6);
  click(createControl('option further away'), 5400, 1, 30);
  expect(pressedNames).toEqual(['start', 'option further away']);
});

test('a child who has missed a button can press it at once, and a label its input', () => {
  const [button, input] = [createControl('button'), createControl('input')];
  click({ name: 'beside', closest: () => null }, 5000);
  click(button, 5200, 1, 6);
  send('click', input, 5200, { detail: 1, screenX: 6, screenY: 0 });
  expect(pressedNames).toEqual(['beside', 'button', 'input']);
});

test('a double click that has closed a dialog of another page presses nothing in this one', () => {
  const option = createControl('option');
  click(option, 50_000, 2);
  click(option, 50_200, 3);
  expect(pressedNames).toEqual([]);
  click(option, 51_500);
  expect(pressedNames).toEqual(['option']);
});

test('a button that the child has clicked until it was enabled is pressed', () => {
  const button = createControl('button');
  // All that a page hears of a click on a disabled button.
  send('pointerdown', button, 5000, {});
  click(button, 5200, 2);
  expect(pressedNames).toEqual(['button']);
});

test('a child whose finger rests on the right button can press the left one again and again', () => {
  const button = createControl('button');
  send('pointerdown', button, 5000, { button: 2 });
  for (const detail of [1, 2, 3])
    for (const type of ['mousedown', 'click'])
      send(type, button, 5000 + 200 * detail, { detail, screenX: 0, screenY: 0 });
  expect(pressedNames).toEqual(['button', 'button', 'button']);
});

test('a button that is enabled while the child presses it is clicked, also after a double click', () => {
  const [start, button] = [createControl('start'), createControl('button')];
  click(start, 5000);
  click(button, 5200, 2);
  // A button that was disabled at the press gets no `mousedown`.
  for (const type of ['pointerdown', 'click'])
    send(type, button, 7000, { detail: 1, screenX: 0, screenY: 0 });
  expect(pressedNames).toEqual(['start', 'button']);
});

test('a double click on a switch does not undo itself', () => {
  const [option, next] = [createControl('option', true), createControl('next')];
  click(option, 5000);
  click(option, 5300, 1, 40);
  click(option, 5600, 2, 40);
  click(next, 7000);
  click(next, 7200, 2);
  expect(pressedNames).toEqual(['option', 'next', 'next']);
});

test('a child who has hit the edge of the wrong answer can press the next one at once', () => {
  elementAtLastClick = createControl('A', true);
  click(elementAtLastClick as Target, 5000);
  click(createControl('B', true), 5300, 1, 6);
  expect(pressedNames).toEqual(['A', 'B']);
});

test.each([
  ['the right button', { button: 2 }],
  ['a pointer that slips off', { button: 0 }],
])('an answer that %s has missed can be pressed at once', (_, fields) => {
  const option = createControl('option', true);
  for (const type of ['pointerdown', 'mousedown']) send(type, option, 5000, { detail: 1, ...fields });
  click(option, 5300);
  expect(pressedNames).toEqual(['option']);
});

test('impatient clicks on an answer choose it, even if the page is too busy to show that', () => {
  const option = createControl('option', true);
  now = 7000;
  click(option, 5000);
  click(option, 5800);
  expect(pressedNames).toEqual(['option']);
});

test('a held key presses one button only', () => {
  const [photo, handIn] = [createControl('photo'), createControl('hand in')];
  send('keydown', photo, 5000, { key: 'Enter', repeat: false });
  send('keydown', handIn, 5500, { key: 'Enter', repeat: true });
  send('keydown', handIn, 5900, { key: 'Enter', repeat: false });
  expect(pressedNames).toEqual(['photo', 'hand in']);
});
