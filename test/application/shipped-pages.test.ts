/** What the client names by an address, for itself or for pages of the service, has to be in its build. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { renderProtocol } from '../../src/config/pages';

const ROOT = join(import.meta.dirname, '../../build/app');

test('every address in renderProtocol has a page in the build, except that of an unused demonstration', () => {
  const pathOf = (address: string) => join(ROOT, address.replace('vedozeroz://', ''));
  const missing = Object.values(renderProtocol).filter(address => !existsSync(pathOf(address)));
  expect(missing).toEqual([renderProtocol.beforeClassCocosDemo]);
});
