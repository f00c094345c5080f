import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TaskWorker } from './task-worker';

/** Takes every task and answers none by itself. */
class PlayedChild extends EventEmitter {
  connected = true;
  readonly orders: { id: number }[] = [];
  readonly kill = vi.fn(() => this.emit('exit', null));
  send(order: { id: number }) {
    this.orders.push(order);
  }
}

const children: PlayedChild[] = [];
const start = () => {
  children.push(new PlayedChild());
  return children.at(-1) as unknown as ChildProcess;
};

beforeEach(() => {
  vi.useFakeTimers();
  children.length = 0;
});
afterEach(() => vi.useRealTimers());

test('a worker that follows a crashed one is not ended during a long task, only when it is idle', async () => {
  const worker = new TaskWorker<{ digest(path: string): string }>(start);
  const lost = ['a', 'b', 'c'].map(path => worker.run('digest', path));
  children[0]!.emit('exit', 9);
  await Promise.allSettled(lost);
  const long = worker.run('digest', 'd');
  await vi.advanceTimersByTimeAsync(600_000);
  children[1]!.emit('message', { id: children[1]!.orders[0]!.id, answer: 'digest of d' });
  expect(await long).toBe('digest of d');
  await vi.advanceTimersByTimeAsync(600_000);
  expect(children[1]!.kill).toHaveBeenCalledOnce();
});
