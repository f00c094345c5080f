/**
 * Asks the client whether there is a network. On this call the client also checks whether the home page answers, and
 * then returns to it.
 */
import { config } from './config';

const { DacetClient } = config;
/** One reply resolves all checks under way. */
let waiting: ((isOnline: boolean) => void)[] = [];

DacetClient.addEventListener('RetIsNetWorkAlive', (reply: { isAlive?: boolean }) => {
  const isOnline = reply?.isAlive === true;
  if (isOnline) DacetClient.invokeMethod('ReloadPage');
  const askers = waiting;
  waiting = [];
  for (const tell of askers) tell(isOnline);
});

/** Without a reply by then, the check says that there is no network. */
const ANSWER_LIMIT_MS = 3000;

export function checkOnline(): Promise<boolean> {
  return new Promise(resolve => {
    waiting.push(resolve);
    setTimeout(resolve, ANSWER_LIMIT_MS, false);
    DacetClient.invokeMethod('IsNetWorkAlive');
  });
}
