/**
 * Asks the client whether there is a network. On this call the client also checks whether the home page answers, and
 * then returns to it.
 */
import { config } from './config';
import { GLOBAL_BUS } from './page-bus';

const { DacetClient } = config;

GLOBAL_BUS.on('checkOnline', () => DacetClient.invokeMethod('IsNetWorkAlive'));
DacetClient.addEventListener('RetIsNetWorkAlive', (reply: { isAlive?: boolean }) => {
  const isOnline = reply?.isAlive === true;
  if (isOnline) DacetClient.invokeMethod('ReloadPage');
  GLOBAL_BUS.emit('check_is_online', isOnline);
});

/** Without a reply by then, the check says that there is no network. */
const ANSWER_LIMIT_MS = 3000;

export function checkOnline(): Promise<boolean> {
  return new Promise(resolve => {
    GLOBAL_BUS.once('check_is_online', resolve);
    setTimeout(resolve, ANSWER_LIMIT_MS, false);
    GLOBAL_BUS.emit('checkOnline');
  });
}
