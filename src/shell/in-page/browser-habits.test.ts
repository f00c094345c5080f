import { expect, test } from 'vitest';
import { BROWSER_HABITS_SCRIPT } from './browser-habits';

type Listener = (event: object) => void;

const listeners = new Map<string, Listener>();
new Function('addEventListener', BROWSER_HABITS_SCRIPT)((type: string, listener: Listener) =>
  listeners.set(type, listener),
);

function isRefused(keys: string, target: object = {}): boolean {
  const heldKeys = keys.split('+');
  const key = heldKeys.pop()!;
  const modifiers = { ctrlKey: 'Ctrl', shiftKey: 'Shift', altKey: 'Alt', metaKey: 'Meta' };
  const modifierStates = Object.fromEntries(
    Object.entries(modifiers).map(([name, modifier]) => [name, heldKeys.includes(modifier)]),
  );
  let isPrevented = false;
  listeners.get('keydown')!({
    key,
    target,
    ...modifierStates,
    preventDefault: () => {
      isPrevented = true;
    },
  });
  return isPrevented;
}

test.each([
  'F5 F12 Ctrl+t Ctrl+h Ctrl+w Ctrl+p Ctrl+u Ctrl+Shift+Delete Ctrl+Shift+I Ctrl+Shift+C Ctrl+Shift+B Shift+Escape',
  'Alt+ArrowLeft Meta+Alt+i BrowserRefresh BrowserBack',
])("the browser's own shortcuts are turned off: %s", keys => {
  expect(keys.split(' ').filter(key => !isRefused(key))).toEqual([]);
});

test('keys for writing and editing text still work, and those for the windows of a Mac', () => {
  const keys =
    'a Shift+A Escape Ctrl+c Ctrl+v Ctrl+Shift+V Ctrl+z Ctrl+Shift+Z Ctrl+Shift+ArrowLeft Ctrl+Delete Ctrl+Alt+q ' +
    'Meta+h Meta+m Meta+w';
  expect(keys.split(' ').filter(key => isRefused(key))).toEqual([]);
  expect(isRefused('Ctrl+u', { isContentEditable: true })).toBe(false);
});

test("a page can use the browser's shortcuts as its own", () => {
  const event = Object.assign(new Event('keydown', { cancelable: true }), { key: 's', ctrlKey: true });
  listeners.get('keydown')!(event);
  const nativeProperty = Object.getOwnPropertyDescriptor(Event.prototype, 'defaultPrevented')!;
  expect(nativeProperty.get!.call(event)).toBe(true);
  expect(event.defaultPrevented).toBe(false);
  event.preventDefault();
  expect(event.defaultPrevented).toBe(true);
});

test('a page decides where its own pictures can be dropped, but no file is opened', () => {
  const isDropPrevented = () => {
    const event = Object.assign(new Event('dragover', { cancelable: true }), {
      dataTransfer: { types: ['Files'] },
    });
    listeners.get('dragover')!(event);
    return Object.getOwnPropertyDescriptor(Event.prototype, 'defaultPrevented')!.get!.call(event);
  };
  for (const endEventType of ['dragend', 'pointermove']) {
    listeners.get('dragstart')!({});
    expect(isDropPrevented()).toBe(false);
    listeners.get(endEventType)!({});
    expect(isDropPrevented()).toBe(true);
  }
});

test.each([
  ['body', true],
  ['textarea', false],
])('a link from outside that is dropped on <%s> is refused: %s', (localName, isRefused) => {
  const event = Object.assign(new Event('dragover', { cancelable: true }), {
    dataTransfer: { types: ['text/uri-list'] },
    composedPath: () => [{ matches: (selector: string) => selector.includes(localName) }],
  });
  listeners.get('dragover')!(event);
  const nativeProperty = Object.getOwnPropertyDescriptor(Event.prototype, 'defaultPrevented')!;
  expect(nativeProperty.get!.call(event)).toBe(isRefused);
});

test.each([
  ['click', 'a', { shiftKey: true }, true],
  ['auxclick', 'a', {}, true],
  ['auxclick', 'area', {}, true],
  ['click', 'a', {}, false],
  ['click', 'button', { shiftKey: true }, false],
])(
  'only a click that would open a window of the browser is refused: %s on <%s>, %o',
  (type, localName, keys, isRefused) => {
    const event = Object.assign(new Event(type, { cancelable: true }), keys, {
      composedPath: () => [{ localName }],
    });
    listeners.get(type)!(event);
    const nativeProperty = Object.getOwnPropertyDescriptor(Event.prototype, 'defaultPrevented')!;
    expect(nativeProperty.get!.call(event)).toBe(isRefused);
  },
);
