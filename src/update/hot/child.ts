/** The process of a hot update. Its arguments: the bundle's address, the client's resources folder, and what it trusts. */
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { unpackArchive } from '../../base/files/resource-archive';
import { createLock } from '../../shell/application/instance-lock';
import { resourcePaths, updatePaths } from './resources';
import { HotUpdateWorker } from './worker';

// The client's own files can be read by its user only, but the program is for all users of the computer.
process.umask(0o022);
// Ends with the client, which may start again and have another worker.
process.on('disconnect', () => process.exit());

const [, , url = '', folder = '', trust = '{}'] = process.argv;
const worker = new HotUpdateWorker({
  url,
  folder,
  isWindows: process.platform === 'win32',
  trust: JSON.parse(trust),
  sendResult: message => new Promise(resolve => process.send!(message, () => resolve())),
});
waitForTurn()
  .then(() => worker.run())
  .then(unpackAhead)
  .catch(error => console.error('the next start unpacks the new version:', error))
  .finally(() => process.disconnect());

/** Waits for the worker of another user of this computer. Both write the same files, and would damage each other's. */
async function waitForTurn(): Promise<void> {
  try {
    for (const lock = createLock(folder); !lock.take(); ) await delay(1000);
  } catch {
    // This user may not write there, as the worker will report.
  }
}

/** Unpacks the new version beside this one. On a slow disk its first start would otherwise show nothing for 20 seconds. */
function unpackAhead(): void {
  const { archive, staged } = resourcePaths(folder);
  const newestArchive = [updatePaths(staged).archive, archive].find(existsSync);
  const { VELMORA_APP_ROOT: thisVersion } = process.env;
  if (newestArchive && thisVersion) unpackArchive(newestArchive, dirname(thisVersion));
}
