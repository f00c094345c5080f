import { expect, test, vi } from 'vitest';
import { Events } from './emitter';

const setUp = () => {
  const events = new Events<Record<string, [string]>>();
  const received: string[] = [];
  const listener = (name: string) => (value: string) => void received.push(`${name} ${value}`);
  return { events, received, listener };
};

test('a listener that is removed during an emit is not called any more, and no other one is skipped', () => {
  const { events, received, listener } = setUp();
  const last = listener('last');
  const stop = events.on('news', () => stop());
  events.on('news', listener('second'));
  events.on('news', () => events.off('news', last));
  events.on('news', last);
  events.emit('news', '1');
  expect(received).toEqual(['second 1']);
});

test('a listener that throws is reported, and the next ones are still called', () => {
  const { events, received, listener } = setUp();
  const report = vi.spyOn(console, 'error').mockImplementation(() => {});
  events.on('news', () => {
    throw new Error('broken');
  });
  events.on('news', listener('next'));
  expect(events.emit('news', '1')).toBe(true);
  expect(received).toEqual(['next 1']);
  expect(report).toHaveBeenCalledOnce();
});

test('a once() listener can be removed by off(), and is called once even if it emits the event again', () => {
  const { events, received, listener } = setUp();
  const removed = listener('removed');
  events.once('news', removed);
  events.off('news', removed);
  events.once('news', value => {
    events.emit('news', 'again');
    received.push(value);
  });
  events.emit('news', '1');
  expect(received).toEqual(['1']);
  expect(events.emit('news', '2')).toBe(false);
});
