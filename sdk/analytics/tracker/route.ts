/** The name under which a project's rules know a page. */

interface Address {
  pathname: string;
  hash: string;
}

/** Apps keep pages under names of their own: folder, page, eight letters. */
const CACHED_PAGE = /(?:^|\/)([^/]+)\/([^/]+)-\w{8}-hycache\.html/;

/** Pages that route by the address's fragment tell the route themselves; what stands there is no part of it. */
export function routeOf({ pathname, hash }: Address, family: string, route?: string): string {
  const named = hash ? `${pathname}#${route ?? '/'}` : (route ?? pathname);
  const cached = CACHED_PAGE.exec(named);
  if (!cached) return named;
  const isApple = family === 'ipad' || family === 'iphone';
  // There the folder around them is the app's own.
  return isApple ? `/static/hy/${cached[1]}/${cached[2]}.html` : named.replace(/-\w{8}-hycache/, '');
}
