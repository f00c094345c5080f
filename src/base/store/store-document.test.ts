import { expect, test } from 'vitest';
import type { StoreChange } from '../../vocabulary/contracts/store';
import { StoreDocument } from './store-document';

test('dotted keys address members of records, and create missing records', () => {
  const store = new StoreDocument();
  store.set('appInfo', { uid: 123 });
  store.set('OSKAL_CONFIG.pc_cdn.host', 'a');
  store.set('isMax.width', 5);
  expect(store.get('appInfo.uid')).toBe(123);
  expect(store.get('OSKAL_CONFIG')).toEqual({ pc_cdn: { host: 'a' } });
  store.del('appInfo.uid');
  store.del('appInfo.nothing.there');
  expect(store.get('appInfo')).toEqual({});
  expect(store.get('appInfo.uid')).toBeUndefined();
});

test('undefined and null are stored as texts, and read as undefined and null again', () => {
  const store = new StoreDocument();
  store.set('absent');
  store.set('empty', null);
  store.set('record', { inside: null, gone: undefined });
  expect(store.toJSON()).toEqual({ absent: 'undefined', empty: 'null', record: { inside: null } });
  expect([store.get('absent'), store.get('empty')]).toEqual([undefined, null]);
});

test('changing a value after it was stored or read does not change the store', () => {
  const store = new StoreDocument();
  const users = [{ name: 'a' }];
  store.set('users', users);
  users[0]!.name = 'b';
  (store.get('users') as typeof users)[0]!.name = 'c';
  expect(store.get('users')).toEqual([{ name: 'a' }]);
});

test.each(['__proto__.polluted', 'a.constructor.prototype.polluted', 'a.prototype', '__proto__'])(
  'writing the key "%s" changes no prototype',
  key => {
    const store = new StoreDocument({ a: {} });
    store.set(key, 'yes');
    store.set('b', JSON.parse('{"__proto__": {"polluted": "yes"}}'));
    expect(store.get(key)).toBeUndefined();
    expect(({} as { polluted?: string }).polluted).toBeUndefined();
    expect((store.get('b') as { polluted?: string }).polluted).toBeUndefined();
    expect(store.get('toString')).toBeUndefined();
  },
);

test('a list can only be extended at its end, so that no page can make it too large to save', () => {
  const store = new StoreDocument();
  store.set('list', ['a']);
  for (const key of ['list.length', 'list.4294967294', 'list.length.x', 'list.9.x'])
    store.set(key, 4_294_967_295);
  store.del('list.length');
  store.set('list.1', 'b');
  store.set('list.0', 'c');
  expect(JSON.stringify(store)).toBe('{"list":["c","b"]}');
});

test('a value that is nested too deeply for pages to read is not stored', () => {
  const store = new StoreDocument();
  const createNested = (levels: number): unknown => (levels > 0 ? [createNested(levels - 1)] : 'a');
  store.set('deep', createNested(900));
  store.set('deeper', createNested(2000));
  store.set(`long${'.a'.repeat(2000)}`, 1);
  store.set(`deep${'.0'.repeat(900)}`, createNested(900));
  expect(JSON.stringify(store)).toBe(JSON.stringify({ deep: createNested(900) }));
});

test('a copy that applies all reported changes has the same content', () => {
  const changes: StoreChange[] = [];
  const store = new StoreDocument();
  const stop = store.onChange(change => changes.push(structuredClone(change)));
  store.set('a.b', { c: [1, null] });
  store.set('x');
  store.del('a.b.c');
  store.del('never.there');
  stop();
  store.set('late', 1);

  const copy = new StoreDocument();
  for (const change of changes) copy.apply(change);
  expect(copy.toJSON()).toEqual({ a: { b: {} }, x: 'undefined' });
  expect(changes).toHaveLength(3);
});

test.each([
  [{ action: 'set', key: 'a' }, { a: 'undefined', kept: 1 }, ['a']],
  [{ action: 'set', key: 5, value: null }, { 5: 'null', kept: 1 }, ['5']],
  [{ action: 'get', key: 'kept' }, { kept: 1 }, []],
])('the store stays readable after the malformed change %j from a page', (change, expected, expectedKeys) => {
  const store = new StoreDocument({ kept: 1 });
  const changedKeys: string[] = [];
  store.onChange(({ key }) => changedKeys.push(key));
  store.apply(change as StoreChange);
  expect(JSON.parse(JSON.stringify(store))).toEqual(expected);
  expect(changedKeys).toEqual(expectedKeys);
});
