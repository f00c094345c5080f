/** A client with one window, for tests that start, kill and restart it. Prints a line for each event. */
import { application, windows } from '../../src/shell';

const print = (...words: unknown[]) => console.log(words.join(' '));

const savingMs = process.argv.includes('--slow') ? 1900 : 50;

application.setPath('appData', process.argv[2]!);
if (!application.requestSingleInstanceLock()) {
  print('second');
  application.exit();
}
application.on('second-instance', argv => print('heard', argv.slice(3).join(' ')));
application.on('child-process-gone', ({ type, reason }) => print('gone', type, reason));
for (const eventName of ['before-quit', 'will-quit'] as const) {
  application.on(eventName, event => {
    print(eventName);
    event.waitFor(new Promise(resolve => setTimeout(() => resolve(print('saved')), savingMs)));
  });
}
application.on('quit', code => print('quit', code));
application
  .start()
  .then(async () => {
    const { page } = windows.create({ show: false });
    await page.loadURL('data:text/html,<title>window</title>');
    const metrics = await application.metrics();
    print('ready', metrics.find(({ type }) => type === 'browser')?.pid);
    if (process.argv.includes('--relaunch')) {
      application.relaunch({ args: process.argv.slice(1, 3) });
      application.quit();
    }
  })
  .catch(error => print('failed', error));
