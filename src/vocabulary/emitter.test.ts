import { expect, test, vi } from 'vitest';
import { Events } from './emitter';

const setUp = () => {
  const events = new Events<Record<string, [string]>>();
  const receivedTexts: string[] = [];
  const createListener = (name: string) => (value: string) => void receivedTexts.push(`${name} ${value}`);
  return { events, receivedTexts, createListener };
};

test('a listener that is removed during an emit is not called any more, and no other one is skipped', () => {
  const { events, receivedTexts, createListener } = setUp();
  const lastListener = createListener('last');
  const stop = events.on('news', () => stop());
  events.on('news', createListener('second'));
  events.on('news', () => events.off('news', lastListener));
  events.on('news', lastListener);
  events.emit('news', '1');
  expect(receivedTexts).toEqual(['second 1']);
});

test('a listener that throws is reported, and the next ones are still called', () => {
  const { events, receivedTexts, createListener } = setUp();
  const logError = vi.spyOn(console, 'error').mockImplementation(() => {});
  events.on('news', () => {
    throw new Error('broken');
  });
  events.on('news', createListener('next'));
  expect(events.emit('news', '1')).toBe(true);
  expect(receivedTexts).toEqual(['next 1']);
  expect(logError).toHaveBeenCalledOnce();
});

test('a once() listener can be removed by off(), and is called once even if it emits the event again', () => {
  const { events, receivedTexts, createListener } = setUp();
  const removedListener = createListener('removed');
  events.once('news', removedListener);
  events.off('news', removedListener);
  events.once('news', value => {
    events.emit('news', 'again');
    receivedTexts.push(value);
  });
  events.emit('news', '1');
  expect(receivedTexts).toEqual(['1']);
  expect(events.emit('news', '2')).toBe(false);
});
