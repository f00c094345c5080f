/** What the client names by an address, for itself or for pages of the service, has to be in its build. */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { listShippedFiles } from '../../scripts/installed-client';
import { renderProtocol } from '../../src/config/pages';
import { BUILT_CLIENT } from '../support/built-client';

test('every address in renderProtocol has a page in the build, except that of an unused demonstration', () => {
  const pathOf = (address: string) => join(BUILT_CLIENT, address.replace('vedozeroz://', ''));
  const missing = Object.values(renderProtocol).filter(address => !existsSync(pathOf(address)));
  expect(missing).toEqual([renderProtocol.beforeClassCocosDemo]);
});

test('no page of an installed client loads a script from the network', async () => {
  const pagePaths = (await listShippedFiles(BUILT_CLIENT)).filter(path => path.endsWith('.html'));
  const pathsWithRemoteScripts = pagePaths.filter(path =>
    /<script[^>]+src="https?:/.test(readFileSync(join(BUILT_CLIENT, path), 'utf8')),
  );
  expect([pagePaths.length > 10, pathsWithRemoteScripts]).toEqual([true, []]);
});
