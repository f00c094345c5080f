/** Notes what the client has the system open, and opens nothing. On Linux only. */
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

export interface Desktop {
  /** What the client had the desktop open. */
  opened(): Promise<string[]>;
  /** Whether the student says no to whatever opens. */
  decline(on: boolean): Promise<void>;
}

/** In place of the system's own opener, whose applications nobody here could close. */
export async function desktopThatNotes(folder: string): Promise<Desktop> {
  await mkdir(folder, { recursive: true });
  const list = join(folder, 'opened');
  const decline = async (on: boolean) => {
    const opener = join(folder, 'xdg-open');
    await writeFile(opener, `#!/bin/sh\necho "$1" >> '${list}'\nexit ${on ? 4 : 0}\n`);
    await chmod(opener, 0o755);
  };
  await writeFile(list, '');
  await decline(false);
  return { decline, opened: async () => (await readFile(list, 'utf8')).split('\n').filter(Boolean) };
}
