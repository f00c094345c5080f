import { parseDocument } from 'yaml';

/** The text of an updater's feed file with another address; everything else stays as it is written. */
export function withAddress(text: string, url: string): string {
  const feed = parseDocument(text);
  if (feed.errors[0]) throw feed.errors[0];
  feed.set('url', url);
  return feed.toString();
}
