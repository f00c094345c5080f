/** Replaces the desktop's opener `xdg-open`: records what the client asks it to open, but opens nothing. Linux only. */
import { chmod, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

export interface Desktop {
  /** The addresses and files that the client has asked the desktop to open. */
  listOpenedTargets(): Promise<string[]>;
  /** With true everything that the client opens is refused, as if the student had said no. */
  setDeclining(shouldDecline: boolean): Promise<void>;
}

/** Writes a program that replaces the system's own opener: nobody here could close the applications that it starts. */
export async function createRecordingDesktop(folder: string): Promise<Desktop> {
  await mkdir(folder, { recursive: true });
  const listPath = join(folder, 'opened');
  const setDeclining = async (shouldDecline: boolean) => {
    const openerPath = join(folder, 'xdg-open');
    await writeFile(openerPath, `#!/bin/sh\necho "$1" >> '${listPath}'\nexit ${shouldDecline ? 4 : 0}\n`);
    await chmod(openerPath, 0o755);
  };
  await writeFile(listPath, '');
  await setDeclining(false);
  return {
    setDeclining,
    listOpenedTargets: async () => (await readFile(listPath, 'utf8')).split('\n').filter(Boolean),
  };
}
