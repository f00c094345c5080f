/** What only macOS has: a menu bar, and an updater of its own that reads where to look from a file. */
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { application } from '../shell';

/** The menu bar. Without it the usual keys for copying and undoing do nothing. */
export function setMenu(): void {
  application.setMenu([
    {
      label: 'app',
      submenu: [
        { label: '退出', click: () => application.quit() },
        { label: '关于', role: 'about' },
      ],
    },
    {
      label: '编辑',
      submenu: [
        { label: '复制', role: 'copy' },
        { label: '粘贴', role: 'paste' },
        { label: '剪切', role: 'cut' },
        { label: '撤销', role: 'undo' },
        { label: '重做', role: 'redo' },
        { label: '全选', role: 'selectAll' },
      ],
    },
  ]);
}

/** Points the updater at the folder of an installer. It reads the file as it is when that fails. */
export async function modifyUpdateConfig(url: string): Promise<void> {
  const file = join(application.getPath('resources'), 'app-update.yml');
  try {
    // Its library is large, and needed here alone.
    const { withAddress } = await import('./update-feed');
    await writeFile(file, withAddress(await readFile(file, 'utf8'), url));
  } catch (error) {
    console.error('app-update.yml', error);
  }
}
