import { expect, it } from 'vitest';
import { notesOf, systemOf } from './update-texts';

it('numbers the release notes, and tells Windows XP from later systems', () => {
  expect(notesOf('a-#b')).toEqual(['1、a', '2、b']);
  expect([notesOf(), notesOf(null)]).toEqual([[], []]);
  expect(['Windows NT 5.1', 'Windows NT 10.0', 'Linux'].map(systemOf)).toEqual(['xp', 'win7', 'win7']);
});
