/**
 * The download process: large files pass neither through the memory of the main process nor through its event loop.
 * A thread in it does what keeps the processor busy, so that transfers go on meanwhile.
 */
import { fileURLToPath } from 'node:url';
import { isMainThread, parentPort, Worker } from 'node:worker_threads';
import { unzip } from '../base/files/unzip';
import { lineOf, RemoteTasks, serveTasks, type TaskHelp } from '../base/tools/remote-tasks';
import { digestTasks, GrowingDigest } from './digest';
import { transfer } from './transfer';
import type { TransferReport, TransferRequest } from './transfer-records';

const threadTasks = {
  ...digestTasks,
  unpack: ({ archive, folder }: { archive: string; folder: string }) => unzip(archive, folder),
};

function processTasks(thread: RemoteTasks<typeof threadTasks>) {
  return {
    transfer: (request: TransferRequest, help: TaskHelp<TransferReport>) =>
      transfer(request, { ...help, digestOf: path => new GrowingDigest(path, thread) }),
    digest: (path: string) => thread.run('digest', path),
    unpack: (request: Parameters<typeof threadTasks.unpack>[0]) => thread.run('unpack', request),
  };
}
export type HeavyTasks = ReturnType<typeof processTasks>;

if (isMainThread) {
  // The client may go without a word, even before this line.
  process.on('disconnect', () => process.exit());
  if (!process.connected) process.exit();
  const thread = new Worker(fileURLToPath(import.meta.url));
  // Without its thread the process is of no use; the client starts another one.
  thread.on('error', error => {
    console.error(error);
    process.exit(1);
  });
  serveTasks(lineOf(process), processTasks(new RemoteTasks(thread)));
} else {
  serveTasks(parentPort!, threadTasks);
}
