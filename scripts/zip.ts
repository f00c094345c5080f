import { buffer } from 'node:stream/consumers';
import { ZipFile } from 'yazl';

/** Always the same zip for the same files, so that its digest stays. */
export function createZip(files: Record<string, string | Buffer>): Promise<Buffer> {
  const zip = new ZipFile();
  const mtime = new Date(2026, 0, 1);
  for (const path of Object.keys(files).sort()) zip.addBuffer(Buffer.from(files[path]!), path, { mtime });
  zip.end();
  return buffer(zip.outputStream);
}
