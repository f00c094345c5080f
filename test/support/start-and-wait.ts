/** A client that opens a window, names its browser's folder and waits to be killed. */
import { startRealShell } from './real-shell';

const { shell, page } = await startRealShell();
await shell.windows.create().page.loadURL(page('waiting'));
console.log(shell.application.profile);
setInterval(() => {}, 1000);
