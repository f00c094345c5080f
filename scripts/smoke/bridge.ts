/** A page in the classroom's window calls everything that the client offers it. */
import { strict as assert } from 'node:assert';
import { waitFor } from '../../driver/client';
import { type Context, HOME_PAGE, type Step } from './context';

export const bridgeSteps: Step[] = [['every call of a classroom page is answered as agreed', callEverything]];

async function callEverything({ client, service, photograph }: Context) {
  const home = await client.page(HOME_PAGE);
  const room = JSON.stringify({ enter: `${service.origin}/bridge-page` });
  await client.run(home.id, `DacetClient.invokeMethod('GoClassRoom', ${JSON.stringify(room)})`);
  const page = await client.page('/bridge-page');
  await client.until(page.id, `typeof callAll === 'function'`);
  // Until then the room's size still changes, and one of the calls checks it.
  await waitFor('the room in the place of the home page', 15_000, async () => {
    const home = (await client.windows()).find(({ url }) => url.includes(HOME_PAGE));
    return home?.isVisible === false;
  });
  const result = (await client.run(page.id, 'callAll()')) as { calls: number; differences: string[] };
  await photograph('classroom-calls');
  assert.equal(result.differences.join('\n'), '');
  await client.run(page.id, 'void EV2Client.invokeMethod.exitClassRoom()');
  await client.announced('CLASS_EXIT');
  return `${result.calls} calls`;
}
