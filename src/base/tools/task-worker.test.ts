import type { ChildProcess } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { TaskWorker } from './task-worker';

/** Takes every task and answers none by itself. */
class FakeChild extends EventEmitter {
  connected = true;
  readonly commands: { id: number }[] = [];
  readonly kill = vi.fn(() => this.emit('exit', null));
  send(command: { id: number }) {
    this.commands.push(command);
  }
}

const children: FakeChild[] = [];
const startChild = () => {
  children.push(new FakeChild());
  return children.at(-1) as unknown as ChildProcess;
};

beforeEach(() => {
  vi.useFakeTimers();
  children.length = 0;
});
afterEach(() => vi.useRealTimers());

test('a worker that follows a crashed one is not ended during a long task, only when it is idle', async () => {
  const worker = new TaskWorker<{ digest(path: string): string }>(startChild);
  const failingTasks = ['a', 'b', 'c'].map(path => worker.run('digest', path));
  children[0]!.emit('exit', 9);
  await Promise.allSettled(failingTasks);
  const whenAnswered = worker.run('digest', 'd');
  await vi.advanceTimersByTimeAsync(600_000);
  children[1]!.emit('message', { id: children[1]!.commands[0]!.id, answer: 'digest of d' });
  expect(await whenAnswered).toBe('digest of d');
  await vi.advanceTimersByTimeAsync(600_000);
  expect(children[1]!.kill).toHaveBeenCalledOnce();
});
