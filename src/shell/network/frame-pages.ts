import type { RequestingFrame } from '../types';

/**
 * Whether a frame with this address shows a page of its own. An empty frame doesn't, nor one that shows what the page
 * around it has written: such a frame acts for the page around it.
 */
export const showsPage = (url: string): boolean => !/^(about:|$)/.test(url);

/** The addresses of the pages that act through a frame: its own, then the others. */
export const pageUrlsOf = (frame: RequestingFrame | null): string[] =>
  frame ? [frame.url, ...frame.otherUrls].filter(showsPage) : [];
