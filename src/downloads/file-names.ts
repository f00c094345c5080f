/** Names that come from outside and become files. */
import { access } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { isPlainName } from '../base/files/plain-names';

const FALLBACK_NAME = 'download';

/** What the server calls the file, else the last part of its address. */
export function nameFromResponse(disposition: string, url: string): string {
  // The quotes after "UTF-8" may have the name's language between them.
  const [, encodedName] = /\bfilename\*\s*=\s*(?:UTF-8'[^']*')?([^;]+)/i.exec(disposition) ?? [];
  const [, quotedName, plainName] = /\bfilename\s*=\s*(?:"([^"]*)"|([^;]+))/i.exec(disposition) ?? [];
  const lastSegment = new URL(url).pathname.split('/').at(-1);
  const headerName = toUnicode(quotedName ?? plainName?.trim());
  const names = [
    decode(encodedName?.trim()),
    decode(headerName),
    headerName,
    decode(lastSegment),
    lastSegment,
  ];
  return names.find(isPlainName) ?? FALLBACK_NAME;
}

/** The name itself, or with the first number that makes it a new one: "notes (1).pdf". */
export async function findFreeName(folder: string, name: string): Promise<string> {
  const { dir, name: stem, ext } = parse(name);
  for (let number = 0; ; number++) {
    const candidate = number === 0 ? name : join(dir, `${stem} (${number})${ext}`);
    const isTaken = await access(join(folder, candidate)).then(
      () => true,
      () => false,
    );
    if (!isTaken) return candidate;
  }
}

/** Many servers send a Chinese name as plain UTF-8. Its bytes arrive here as one Latin letter each. */
function toUnicode(name?: string): string | undefined {
  const bytes = Buffer.from(name ?? '', 'latin1');
  if (bytes.toString('latin1') !== name) return name;
  const text = bytes.toString('utf8');
  return text.includes('\uFFFD') ? undefined : text;
}

function decode(name?: string): string | undefined {
  try {
    return name && decodeURIComponent(name);
  } catch {
    return undefined;
  }
}
