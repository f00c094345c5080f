/** How long one page has to wait for its calls because of another one. */
import { offerRawCall } from '../driver/raw-call';
import type { EngineSession } from '../src/shell/engine/session';
import { median } from './shell';

/** The longest of another page's calls while a page is at work, at the median of so many times (ms). */
export async function waitBeside(
  page: EngineSession,
  other: EngineSession,
  work: string,
  times = 1,
): Promise<number> {
  const call = await offerRawCall(other);
  const callUntilDone = `(async () => {
    globalThis.isDone = false;
    let longest = 0;
    while (!isDone) {
      const start = performance.now();
      await ${call};
      longest = Math.max(longest, performance.now() - start);
    }
    return longest;
  })()`;
  const waits: number[] = [];
  for (let time = 0; time < times; time++) {
    const working = run(page, work).finally(() => run(other, 'isDone = true'));
    const [longest] = await Promise.all([run(other, callUntilDone), working]);
    waits.push(longest as number);
  }
  return median(waits);
}

async function run(session: EngineSession, expression: string): Promise<unknown> {
  const how = { awaitPromise: true, returnByValue: true };
  const { result, exceptionDetails } = await session.send('Runtime.evaluate', { expression, ...how });
  if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
  return result.value;
}

/** The same server under a name of another site: its pages have a process of their own, as courseware has. */
export const elsewhere = (address: string) => address.replace('127.0.0.1', 'localhost');
