import { readdirSync, readFileSync } from 'node:fs';
import { isBuiltin } from 'node:module';
import { join } from 'node:path';
import { expect, test } from 'vitest';

/** Asked for on macOS only, where no other user can put them above the client's folder. */
const ON_MACOS = ['macos-smc', 'osx-temperature-sensor'];

test('the client searches for no package that does not ship with it: another user may have put one there', () => {
  const build = join(import.meta.dirname, '../../build/app');
  const scripts = ['', 'parts', 'child'].flatMap(folder =>
    readdirSync(join(build, folder)).map(name => join(build, folder, name)),
  );
  const text = scripts.filter(path => path.endsWith('.js')).map(path => readFileSync(path, 'utf8'));
  const names = [...text.join().matchAll(/\b__require\("(?!node:)([^"]+)"\)/g)].map(([, name]) => name!);
  expect(names.filter(name => !isBuiltin(name) && !ON_MACOS.includes(name))).toEqual([]);
});
