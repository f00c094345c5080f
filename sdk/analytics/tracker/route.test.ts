import { expect, test } from 'vitest';
import { routeOf } from './route';

test.each([
  ['/lesson', '', 'windows', undefined, '/lesson'],
  ['/lesson', '', 'windows', '/next', '/next'],
  ['/lesson', '', 'windows', '', '/lesson'],
  ['/lesson', '#/deep?a=1', 'windows', undefined, '/lesson#/'],
  ['/lesson', '#/deep', 'windows', '/deep', '/lesson#/deep'],
  ['/static/hy/live/enter-a1b2c3d4-hycache.html', '', 'windows', undefined, '/static/hy/live/enter.html'],
  ['/var/app/live/enter-a1b2c3d4-hycache.html', '', 'iphone', undefined, '/static/hy/live/enter.html'],
])('the route of %s%s on %s, with the given route %s, is %s', (pathname, hash, family, givenRoute, route) => {
  expect(routeOf({ pathname, hash }, family, givenRoute)).toBe(route);
});
