/** Whoever gets the client also gets the licences of what others have written for it. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { BUILT_CLIENT } from '../support/built-client';

test('the build has the licences of packages in the client and in its pages, and of their font', () => {
  const licences = readFileSync(join(BUILT_CLIENT, 'licences.txt'), 'utf8');
  for (const author of [
    'Undici contributors',
    'Ethan Arrowood',
    'Yuxi (Evan) You',
    'Reserved Font Name Poetsen',
  ])
    expect(licences).toContain(author);
});
