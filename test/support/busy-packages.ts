/** Fetches and unpacks packages without end, for a test that kills it: `<address> <digest> <folder>`. */
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Downloader } from '../../src/downloads/downloader';
import { unpackPackage, withPackageLock } from '../../src/downloads/package-store';

const [address = '', digest = '', folder = ''] = process.argv.slice(2);
const zipPath = join(folder, `${digest}.zip`);

console.log('ready');
for (let round = 0; ; round++) {
  await withPackageLock(zipPath, async () => {
    await new Downloader(address, folder, { fileName: `${digest}.zip`, override: true, digest }).start();
    await unpackPackage(zipPath, join(folder, 'package'));
  });
  console.log('whole');
  // After every third round the zip is removed, so that the next round has to fetch it again.
  if (round % 3 === 2) await rm(zipPath);
}
