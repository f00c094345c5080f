/** The name under which a project's rules know a page. */

interface Address {
  pathname: string;
  hash: string;
}

/** The path under which apps cache a page: its folder, its name and eight letters. */
const CACHED_PAGE_PATTERN = /(?:^|\/)([^/]+)\/([^/]+)-\w{8}-hycache\.html/;

/** A page that keeps its route in the address's fragment passes it as `route`; the fragment itself isn't read. */
export function routeOf({ pathname, hash }: Address, family: string, route?: string): string {
  const path = hash ? `${pathname}#${route || '/'}` : route || pathname;
  const match = CACHED_PAGE_PATTERN.exec(path);
  if (!match) return path;
  const isApple = family === 'ipad' || family === 'iphone';
  // On iPhones and iPads the rest of the path is the app's own folder, so it is replaced.
  return isApple ? `/static/hy/${match[1]}/${match[2]}.html` : path.replace(/-\w{8}-hycache/, '');
}
