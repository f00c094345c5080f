import { expect, test } from 'vitest';
import { valueCodec } from './value-codec';

const roundTrip = (value: unknown) => valueCodec.decode(valueCodec.encode(value).join(''));

test.each([
  ['absent and null members', { a: undefined, b: null, c: [undefined, null] }],
  ['numbers that JSON lacks', [Number.NaN, Number.NEGATIVE_INFINITY, -0, 12345678901234567890n]],
  ['dates, also invalid ones', { at: new Date(5), bad: new Date(Number.NaN) }],
  [
    'binary data',
    { a: new Uint8Array([1, 2, 255]), b: new Float64Array([0.5]), c: new Uint8Array([7]).buffer },
  ],
  ['maps and sets', new Map<unknown, unknown>([['k', new Set([{ d: new Date(1) }])]])],
  ['records that look like our own marks', { $: 'date', v: { $: 5 }, deep: [{ $: 'absent' }] }],
  ['a member named __proto__', JSON.parse('{"a":{"__proto__":{"x":1}},"n":null}')],
  ['long texts among short ones', { a: ['x'.repeat(20_000), 1, { b: `"\n${'é'.repeat(20_000)}` }], c: 'c' }],
  ['much binary data', { a: new Uint8Array(100_000).fill(7), b: new Uint16Array(50_000).fill(9) }],
  ['special values after plain ones', { a: 1, b: 'two', c: undefined, d: [1, undefined, 3] }],
])('%s arrive as they were', (_name, value) => {
  expect(roundTrip(value)).toStrictEqual(value);
});

test('a part of a larger buffer is sent without the rest of it', () => {
  const part = new Uint8Array([1, 2, 3, 4, 5]).subarray(1, 3);
  expect([...roundTrip({ part }).part]).toEqual([2, 3]);
  expect([...roundTrip(new Uint16Array([1, 2, 3]).subarray(1))]).toEqual([2, 3]);
});

test('a value is encoded correctly even if one of its getters encodes another value', () => {
  const long = 'a'.repeat(20_000);
  const value = {
    first: long,
    get second() {
      return roundTrip({ other: 'b'.repeat(30_000) }).other.length;
    },
    third: long,
  };
  expect(roundTrip(value)).toEqual({ first: long, second: 30_000, third: long });
});

test('a value that cannot be copied makes encode throw, and is not changed by it', () => {
  const value = { keep: undefined, nested: [{ run: () => 1 }] };
  expect(() => valueCodec.encode(value)).toThrow('could not be copied');
  expect(value.keep).toBe(undefined);
  const circle: Record<string, unknown> = {};
  circle.self = circle;
  expect(() => valueCodec.encode(circle)).toThrow();
});
