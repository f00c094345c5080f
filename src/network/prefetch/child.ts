/** The download process: large packages never pass through the memory of the main process. */
import { runBatch } from './package-download';
import { isDownloadBatch } from './tasks';

process.on('message', async message => {
  if (isDownloadBatch(message)) process.send?.(await runBatch(message));
});

// The client has gone without a word.
process.on('disconnect', () => process.exit());
