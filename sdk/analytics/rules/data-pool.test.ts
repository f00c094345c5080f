import { expect, test } from 'vitest';
import { DataPoolManager } from './data-pool';
import { DataType, type PageEvent, type Target } from './rule';

const pool = new DataPoolManager();
const click = (t: number): PageEvent => ({ ty: 'click', id: 'buy', pid: '/course', t, ext: {} });
const step = (v: string) => [{ t: 'd' as const, v }];

pool.appendDataPage('/course');
for (const t of [1, 2]) pool.setData(DataType.Event, click(t));
pool.appendDataPage('/paid');
pool.setData(DataType.Event, { ...click(3), id: 'pay' });
for (const status of [500, 200]) pool.setData(DataType.Network, { uri: '/pay', status });
pool.setData(DataType.Context, { grade: 3 });

test.each<[Target, unknown]>([
  [{ ty: DataType.Event, et: 'click', eid: 'buy', lb: 1, ks: step('t') }, 2],
  [{ ty: DataType.Event, et: 'click', eid: 'buy', ks: step('t') }, ''],
  [{ ty: DataType.Event, et: 'click', lb: 1 }, ''],
  [{ ty: DataType.Event, et: 'click', eid: 'pay', lb: 2 }, ''],
  [{ ty: DataType.Network, u: '/pay', ks: step('status') }, 200],
  [{ ty: DataType.Context }, { grade: 3 }],
  [{ ty: DataType.Global, ks: step('paid') }, '-1'],
])('%j points at %j', (target, value) => expect(pool.getData(target)).toEqual(value));

test('an element may be called like a member of every object', () => {
  pool.setData(DataType.Event, { ...click(3), id: 'constructor' });
  expect(pool.searchEvents('click', 'constructor')).toHaveLength(1);
  expect(pool.searchEvents('click', 'toString')).toEqual([]);
});

test('the events of an earlier page can be searched', () => {
  expect(pool.searchEvents('click', 'buy', pool.getDataPage(1))).toEqual([click(1), click(2)]);
  expect(pool.searchEvents('click', 'buy')).toEqual([]);
});
