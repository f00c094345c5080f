import { application } from '../shell';

/** The menu bar, which only macOS has. Without it the usual keys for copying and undoing do nothing. */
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
