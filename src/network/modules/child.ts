/** The download process: large packages never pass through the memory of the main process. */
import { runBatch } from './package-download';
import { isDownloadBatch } from './tasks';

process.on('message', async message => {
  if (isDownloadBatch(message)) process.send?.(await runBatch(message));
});

// The client may go without a word, even before this line.
process.on('disconnect', () => process.exit());
if (!process.connected) process.exit();
