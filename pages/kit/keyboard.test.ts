import { expect, test, vi } from 'vitest';
import { vFocus } from './keyboard';

test('a button with vFocus takes the focus whenever its page gets it, until the button is removed', () => {
  vi.useFakeTimers();
  const body = {};
  vi.stubGlobal('document', { body, activeElement: body });
  const page = new EventTarget();
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  const button = { closest: () => null, matches: () => false, focus: vi.fn() };
  const focusPage = () => {
    page.dispatchEvent(new Event('focus'));
    vi.runAllTimers();
  };
  const callHook = (hook: unknown) => (hook as (element: object, binding: object) => void)(button, {});
  callHook(vFocus.mounted);
  focusPage();
  expect(button.focus).toHaveBeenCalledTimes(2);
  callHook(vFocus.unmounted);
  focusPage();
  expect(button.focus).toHaveBeenCalledTimes(2);
});
