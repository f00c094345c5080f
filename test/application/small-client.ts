/** A client with one window, for tests that start, kill and restart it. Prints a line for each event. */
import { application, windows } from '../../src/shell';

const tell = (...words: unknown[]) => console.log(words.join(' '));

const savingTime = process.argv.includes('--slow') ? 1900 : 50;

application.setPath('appData', process.argv[2]!);
if (!application.requestSingleInstanceLock()) {
  tell('second');
  application.exit();
}
application.on('second-instance', argv => tell('heard', argv.slice(3).join(' ')));
application.on('child-process-gone', ({ type, reason }) => tell('gone', type, reason));
for (const event of ['before-quit', 'will-quit'] as const) {
  application.on(event, question => {
    tell(event);
    question.waitFor(new Promise(resolve => setTimeout(() => resolve(tell('saved')), savingTime)));
  });
}
application.on('quit', code => tell('quit', code));
application
  .start()
  .then(async () => {
    const { page } = windows.create({ show: false });
    await page.loadURL('data:text/html,<title>window</title>');
    const metrics = await application.metrics();
    tell('ready', metrics.find(({ type }) => type === 'browser')?.pid);
    if (process.argv.includes('--relaunch')) {
      application.relaunch({ args: process.argv.slice(1, 3) });
      application.quit();
    }
  })
  .catch(error => tell('failed', error));
