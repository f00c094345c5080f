interface Header {
  name: string;
  value: string;
}

export const forbidsFraming = (headers: readonly Header[]): boolean =>
  headers.some(
    ({ name, value }) =>
      /^x-frame-options$/i.test(name) ||
      (/^content-security-policy$/i.test(name) && /frame-ancestors/i.test(value)),
  );

/** Removes what forbids framing. The body is passed on decoded, so the headers that describe its encoding go too. */
export const toFrameableHeaders = (headers: readonly Header[]): Header[] =>
  withoutFrameAncestors(headers).filter(
    ({ name }) => !/^(content-encoding|content-length|transfer-encoding)$/i.test(name),
  );

/** Adds the shell's own page to those that may frame the document. No other page gains that right. */
export const addFrameAncestor = (source: string, headers: readonly Header[]): Header[] => [
  ...withoutFrameAncestors(headers),
  ...readFrameAncestorLists(headers).map(list => ({
    name: 'content-security-policy',
    value: `frame-ancestors ${list} ${source}`,
  })),
];

function withoutFrameAncestors(headers: readonly Header[]): Header[] {
  return headers.flatMap(({ name, value }) => {
    if (/^x-frame-options$/i.test(name)) return [];
    if (!/^content-security-policy$/i.test(name)) return [{ name, value }];
    // One line can have several policies, with commas between them.
    return [{ name, value: value.replace(/(^|[;,])\s*frame-ancestors\b[^;,]*/gi, '$1') }];
  });
}

/** The lists of those that may frame the document. Who frames it must be in each. */
function readFrameAncestorLists(headers: readonly Header[]): string[] {
  const valuesOf = (name: string) =>
    headers.flatMap(header => (header.name.toLowerCase() === name ? header.value.split(',') : []));
  const lists = valuesOf('content-security-policy').flatMap(
    policy => /(?:^|;)\s*frame-ancestors\b([^;]*)/i.exec(policy)?.[1] ?? [],
  );
  // The older header counts only without the newer one.
  return lists.length > 0
    ? lists
    : valuesOf('x-frame-options').flatMap(value => OLDER_HEADER_LISTS[value.trim().toLowerCase()] ?? []);
}

/**
 * Whether the headers of the document at `url` let the pages at `framingUrls` show it in a frame. The engine can't tell:
 * it also asks about the shell's own page around all others, which no site has ever heard of.
 */
export function allowsFramingBy(
  headers: readonly Header[],
  url: string,
  framingUrls: readonly string[],
): boolean {
  return readFrameAncestorLists(headers).every(list => {
    const sources = list.toLowerCase().split(/\s+/).filter(Boolean);
    return framingUrls.every(address =>
      sources.some(source => matchesSource(source, new URL(address), new URL(url))),
    );
  });
}

const OLDER_HEADER_LISTS: Record<string, string> = { deny: "'none'", sameorigin: "'self'" };

/** Whether a source of "frame-ancestors" names the page: "'self'", "https:", "https://*.school.test". */
function matchesSource(source: string, pageUrl: URL, framedUrl: URL): boolean {
  if (source === "'self'") return pageUrl.origin === framedUrl.origin;
  const [, scheme, host = ''] = /^(?:([a-z]+):(?:\/\/|$))?([^:/]*)/.exec(source)!;
  if (scheme && pageUrl.protocol !== `${scheme}:` && pageUrl.protocol !== `${scheme}s:`) return false;
  return /^(\*|$)/.test(host) ? pageUrl.hostname.endsWith(host.slice(1)) : pageUrl.hostname === host;
}
