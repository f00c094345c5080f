import { expect, test, vi } from 'vitest';
import { ignoreStrayClicks } from './stray-clicks';

test('of quick clicks, a new control gets none until the student has seen it', () => {
  const page = new EventTarget();
  vi.stubGlobal('addEventListener', page.addEventListener.bind(page));
  ignoreStrayClicks();
  const heard: string[] = [];
  page.addEventListener('click', event => heard.push((event.target as unknown as { name: string }).name));
  const click = (name: string, control: object, detail: number, timeStamp: number) => {
    const event = Object.assign(new Event('click'), { detail });
    const target = { name, closest: () => control };
    Object.defineProperties(event, { target: { value: target }, timeStamp: { value: timeStamp } });
    page.dispatchEvent(event);
  };
  const [start, option] = [{}, {}];
  click('start', start, 1, 5000);
  click('option', option, 2, 5400);
  click('option', option, 3, 5800);
  expect(heard).toEqual(['start']);
  click('option', option, 4, 6200);
  click('picture in the option', option, 5, 6600);
  click('start', start, 1, 6700);
  expect(heard).toEqual(['start', 'option', 'picture in the option', 'start']);
  vi.unstubAllGlobals();
});
