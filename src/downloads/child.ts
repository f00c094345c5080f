/**
 * The download process: large files pass neither through the memory of the main process nor through its event loop.
 * A thread in it does what keeps the processor busy, so that transfers go on meanwhile.
 */
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { isMainThread, parentPort, Worker } from 'node:worker_threads';
import { unzip } from '../base/files/unzip';
import { removeFolder, replaceFolder } from '../base/files/whole-folders';
import { connectionTo, RemoteTasks, serveTasks, type TaskContext } from '../base/tools/remote-tasks';
import { digestTasks, GrowingDigest } from './digest';
import { type ClearRequest, clearLeftovers } from './leftovers';
import { installModules, type ModulePackage } from './module-packages';
import { transfer } from './transfer';
import type { TransferReport, TransferRequest } from './transfer-records';

const threadTasks = {
  ...digestTasks,
  unpack: ({ archivePath, folder }: { archivePath: string; folder: string }) => unzip(archivePath, folder),
  /** In the thread, because it also deletes the old folder, whose thousands of files would hold up the transfers. */
  replace: ({ from, to }: { from: string; to: string }) => replaceFolder(from, to),
  remove: removeFolder,
  clear: clearLeftovers,
};

/**
 * Partial files that can't be resumed by a later client. They are deleted at the end; some are in the student's
 * folders.
 */
const unfinishedPaths = new Set<string>();

function createProcessTasks(thread: RemoteTasks<typeof threadTasks>) {
  return {
    async transfer(request: TransferRequest, context: TaskContext<TransferReport>) {
      const partialPath = join(request.folder, request.partialName);
      if (!request.digest) unfinishedPaths.add(partialPath);
      try {
        return await transfer(request, { ...context, createDigest: path => new GrowingDigest(path, thread) });
      } finally {
        unfinishedPaths.delete(partialPath);
      }
    },
    installModules: (packages: ModulePackage[], { signal }: TaskContext) => installModules(packages, signal),
    digest: (path: string) => thread.run('digest', path),
    unpack: (request: Parameters<typeof threadTasks.unpack>[0]) => thread.run('unpack', request),
    replace: (request: Parameters<typeof threadTasks.replace>[0]) => thread.run('replace', request),
    remove: (folder: string) => thread.run('remove', folder),
    clear: (request: ClearRequest) => thread.run('clear', request),
  };
}
export type HeavyTasks = ReturnType<typeof createProcessTasks>;

if (isMainThread) {
  // The client may end at any moment, even before this listener is there.
  process.on('disconnect', () => {
    for (const path of unfinishedPaths) rmSync(path, { force: true });
    process.exit();
  });
  if (!process.connected) process.exit();
  const thread = new Worker(fileURLToPath(import.meta.url));
  // Without its thread the process is of no use; the client starts another one.
  thread.on('error', error => {
    console.error(error);
    process.exit(1);
  });
  serveTasks(connectionTo(process), createProcessTasks(new RemoteTasks(thread)));
} else {
  serveTasks(parentPort!, threadTasks);
}
