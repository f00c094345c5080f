import { expect, test } from 'vitest';
import type { EngineRecord, EngineSession } from '../engine/session';
import { ShellError } from '../errors';
import { Host } from './host';

test('a window begins although its first page took the question along', async () => {
  const answers = [new ShellError('closed', 'Inspected target navigated or closed'), false, true];
  const calls: string[] = [];
  const session = {
    target: { id: 'window', type: 'page' },
    isClosed: false,
    on: () => () => {},
    onClosed: () => () => {},
    async send(method: string, { expression }: EngineRecord = {}) {
      if (method !== 'Runtime.evaluate') return {};
      if (!expression.includes('begin')) calls.push(expression);
      const value = answers.shift();
      if (value instanceof Error) throw value;
      return { result: { value } };
    },
  } as unknown as EngineSession;
  await new Host(session, session, Promise.resolve(null)).call('add', 1);
  expect(calls).toEqual(['shellHost.add(1)']);
});
