import { readFile } from 'node:fs/promises';
import { normalize, posix, win32 } from 'node:path';

/** Characters that pages leave out when they make folder names of lesson titles. */
const REMOVED_CHARACTERS = /[~!@#$%^&()\-+=<>?:{}|,./;[\]*_`"'·！￥…（）—《》？：“”【】、；‘，。]/g;

/** A file as Base64 text; null when there is none. Pages may give the path as it was before its names were cleaned. */
export async function readAsBase64(path: string): Promise<string | null> {
  if (typeof path !== 'string' || !path) return null;
  // Resolves "..": after a symbolic link, it would lead to files that the page may not read. Windows takes slashes too.
  const normalizedPath = normalize(path).replaceAll('\\', '/');
  for (const candidatePath of [normalizedPath, removePunctuation(normalizedPath)]) {
    const bytes = await readFile(candidatePath).catch(() => null);
    if (bytes) return bytes.toString('base64');
  }
  console.error('EV2ReadFileAsBase64', path);
  return null;
}

/** The drive, or the server and its share, and the file's name stay as they are. */
function removePunctuation(path: string): string {
  const { root, dir, base } = win32.parse(path);
  const folders = dir.slice(root.length).split('/');
  return root + posix.join(...folders.map(name => name.replace(REMOVED_CHARACTERS, '')), base);
}
