/** A client that opens a window, names its browser's folder and waits to be killed. */
import { startRealShell } from './real-shell';

const { shell, servePage } = await startRealShell();
await shell.windows.create().page.loadURL(servePage('waiting'));
console.log(shell.application.profileFolder);
setInterval(() => {}, 1000);
