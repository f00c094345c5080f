import { expect, test, vi } from 'vitest';
import { ignoreStrayClicks } from './stray-clicks';

test('the second half of a double click reaches only the control that got the first', () => {
  const page = new EventTarget();
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  ignoreStrayClicks();
  const heard: string[] = [];
  page.addEventListener('click', event => heard.push((event.target as unknown as { name: string }).name));
  const click = (name: string, control: object, detail: number) => {
    const event = Object.assign(new Event('click'), { detail });
    Object.defineProperty(event, 'target', { value: { name, closest: () => control } });
    page.dispatchEvent(event);
  };
  const [start, option] = [{}, {}];
  click('start', start, 1);
  click('option', option, 2);
  click('option', option, 1);
  click('picture in the option', option, 2);
  expect(heard).toEqual(['start', 'option', 'picture in the option']);
  vi.unstubAllGlobals();
});
