import { readdirSync, readFileSync } from 'node:fs';
import { isBuiltin } from 'node:module';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { BUILT_CLIENT } from '../support/built-client';

/** Asked for on macOS only, where no other user can put them above the client's folder. */
const MACOS_PACKAGES = ['macos-smc', 'osx-temperature-sensor'];

test('the client searches for no package that does not ship with it: another user may have put one there', () => {
  const paths = ['', 'parts', 'child'].flatMap(folder =>
    readdirSync(join(BUILT_CLIENT, folder)).map(name => join(BUILT_CLIENT, folder, name)),
  );
  const texts = paths.filter(path => path.endsWith('.js')).map(path => readFileSync(path, 'utf8'));
  const names = [...texts.join().matchAll(/\b__require\("(?!node:)([^"]+)"\)/g)].map(([, name]) => name!);
  expect(names.filter(name => !isBuiltin(name) && !MACOS_PACKAGES.includes(name))).toEqual([]);
});
