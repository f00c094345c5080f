import { expect, test, vi } from 'vitest';
import type { PowerEvents } from '../../../shell/types';
import { Events } from '../../../vocabulary/emitter';
import { followLock } from './screen-lock';

const power = vi.hoisted(() => ({}) as Events<PowerEvents>);
vi.mock('../../../shell', () => ({ power }));

test.each<[string, (keyof PowerEvents)[], boolean[]]>([
  ['the screen is locked for a while', ['lock-screen', 'unlock-screen'], [true, false]],
  ['a computer without a lock sleeps', ['suspend', 'resume'], [true, false]],
  [
    'the lid is closed, opened, and the student signs in',
    ['lock-screen', 'suspend', 'resume', 'unlock-screen'],
    [true, true, false],
  ],
])('followLock reports each change when %s', (_, events, expectedReports) => {
  const powerEvents = new Events<PowerEvents>();
  power.on = powerEvents.on.bind(powerEvents);
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const reports: boolean[] = [];
  followLock(isLocked => reports.push(isLocked));
  for (const event of events) powerEvents.emit(event);
  expect(reports).toEqual(expectedReports);
});
