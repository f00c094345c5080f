import { expect, test } from 'vitest';
import { toFileUrl } from './playlist';

test.each([
  ['/home/mei/film #1.ts', 'file:///home/mei/film%20%231.ts'],
  ['C:\\films\\1.ts', 'file:///C:/films/1.ts'],
  ['//nas/films/1.ts', 'file://nas/films/1.ts'],
])('the address of %s is %s', (path, address) => expect(toFileUrl(path)).toBe(address));
