import { readFile } from 'node:fs/promises';
import { join, sep } from 'node:path';

/** Characters that pages leave out when they make folder names of lesson titles. */
const LEFT_OUT = /[~!@#$%^&()\-+=<>?:{}|,./;[\]*_`"'·！￥…（）—《》？：“”【】、；‘，。]/g;

/** A file as Base64 text; null when there is none. Pages may give the path as it was before its names were cleaned. */
export async function readAsBase64(path: string): Promise<string | null> {
  if (typeof path !== 'string' || !path) return null;
  for (const tried of [join(...partsOf(path)), cleaned(path)]) {
    const bytes = await readFile(tried).catch(() => null);
    if (bytes) return bytes.toString('base64');
  }
  console.error('EV2ReadFileAsBase64', path);
  return null;
}

const partsOf = (path: string): string[] => {
  const [first = '', ...others] = path.replaceAll('\\', '/').split('/');
  return [first || sep, ...others];
};

/** Drive and file name stay as they are. */
function cleaned(path: string): string {
  const [drive = '', ...others] = partsOf(path);
  const file = others.pop() ?? '';
  return join(drive, ...others.map(name => name.replace(LEFT_OUT, '')), file);
}
