/** The process of a hot update. Its arguments: the bundle's address, and the client's resources folder. */
import { HotUpdateWorker } from './worker';

// The client's own files can be read by its user only, but the program is for all users of the computer.
process.umask(0o022);
// Ends with the client, which may start again and have another worker.
process.on('disconnect', () => process.exit());

const [, , url = '', folder = ''] = process.argv;
const worker = new HotUpdateWorker({
  url,
  folder,
  isWindows: process.platform === 'win32',
  tell: message => new Promise(resolve => process.send!(message, () => resolve())),
});
worker.run().finally(() => process.disconnect());
