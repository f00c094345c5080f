import { expect, test, vi } from 'vitest';
import { type Action, runAction } from './run-action';

const emptyFields = { clientName: 'DacetClient', params: '', wantsAnswer: false, prefix: '' } as const;

function run(action: Omit<Action, keyof typeof emptyFields> & Partial<Action>) {
  const listeners = new Map<string, (value: unknown) => void>();
  const invokeMethod = vi.fn((name: string, _params: string) => listeners.get(`Ret${name}`)?.({ ok: 1 }));
  const FileManager = {
    getDir: (options: unknown, reply?: (value: unknown) => void) =>
      reply ? reply({ options }) : Promise.resolve(options),
  };
  const DacetClient = {
    invokeMethod,
    addEventListener: (name: string, listener: (value: unknown) => void) => listeners.set(name, listener),
    FileManager,
    BeforeClassBvManager: { versionCode: 1 },
  };
  let result: string | undefined;
  runAction({ ...emptyFields, ...action }, text => (result = text), { DacetClient });
  return { result, calls: invokeMethod.mock.calls };
}

test('invokeMethod gets the parameters as they were typed, and its answer is shown', () => {
  const action = { method: 'invokeMethod', name: 'Max', params: '{a: 1}', wantsAnswer: true, prefix: 'Ret' };
  expect(run(action)).toEqual({ result: '{"ok":1}', calls: [['Max', '{a: 1}']] });
});

test('invokeMethod is called even if no answer is wanted', () => {
  const { result, calls } = run({ method: 'invokeMethod', name: 'Mini' });
  expect(calls).toEqual([['Mini', '']]);
  expect(result).toBe('action: Mini 没有回调函数或回调前缀，不返回结果');
});

test.each([
  ['BeforeClassBvManager', 'versionCode', {}, '1'],
  ['FileManager', 'nothing', {}, ''],
  [
    'FileManager',
    'getDir',
    { params: "{type: 'documents'}", wantsAnswer: true },
    '{"options":{"type":"documents"}}',
  ],
  ['FileManager', 'getDir', { params: '{}' }, '{}'],
  ['FileManager', 'getDir', { params: '{type:' }, undefined],
  ['localData', 'get', {}, undefined],
])('%s.%s with %j shows %s', (method, name, fields, expected) => {
  expect(run({ method, name, ...fields }).result).toBe(expected);
});
