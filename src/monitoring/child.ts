/** Work that would block the main process's event loop, some of it for seconds. Runs in a thread of its own. */
import { parentPort } from 'node:worker_threads';
import {
  Conversion,
  FilePathSource,
  FilePathTarget,
  Input,
  MATROSKA,
  Mp4OutputFormat,
  Output,
  WEBM,
} from 'mediabunny';
import * as mac from 'systeminformation/darwin';
import * as linux from 'systeminformation/linux';
import * as windows from 'systeminformation/windows';
import { serveTasks } from '../base/tools/remote-tasks';

// The package's main entry loads the same modules by `import()`, which does not survive bundling.
const library = { win32: windows, darwin: mac }[process.platform as string] ?? linux;

export const tasks = {
  device: () => library.system(),
  graphicsAdapters: () => library.gpu(),
  processor: () => library.cpu(),
  disks: () => library.diskLayout(),
  networkInterfaces: () => library.networkInterfaces(),
  remux,
};
export type Tasks = typeof tasks;

/** Copies video and sound of a WebM file into an MP4 file, without encoding them anew. */
async function remux({ webm, mp4 }: { webm: string; mp4: string }): Promise<void> {
  // Closed at the end: Windows removes no file that is open.
  using input = new Input({ formats: [WEBM, MATROSKA], source: new FilePathSource(webm) });
  const output = new Output({
    format: new Mp4OutputFormat({ fastStart: 'in-memory' }),
    target: new FilePathTarget(mp4),
  });
  const conversion = await Conversion.init({ input, output, showWarnings: false });
  if (!conversion.isValid) throw new Error('the recording holds nothing that an MP4 file can take');
  await conversion.execute();
}

// Tests call the tasks without a thread.
if (parentPort) serveTasks(parentPort, tasks);
