/** A page in the classroom's window calls everything that the client offers it. */
import { strict as assert } from 'node:assert';
import { waitFor } from '../../driver/client';
import { settings } from '../../service/peers/settings';
import { type Context, HOME_PAGE, type Step } from './context';

export const bridgeSteps: Step[] = [['every call of a classroom page is answered as agreed', callEverything]];

/** A request rule moves the page to another domain, where it must have the same rights. */
async function callEverything({ client, service, photograph }: Context) {
  const home = await client.findPage(HOME_PAGE);
  const domain = new URL(await service.openHost('rooms.velmora-cdn.example')).host;
  settings.courseRules.cfg = [{ domain, patterns: ['/bridge-page'] }];
  const roomJson = JSON.stringify({ enter: `${service.origin}/bridge-page` });
  await client.run(home.id, `DacetClient.invokeMethod('GoClassRoom', ${JSON.stringify(roomJson)})`);
  const page = await client.findPage(`${domain}/bridge-page`);
  await client.until(page.id, `typeof callAll === 'function'`);
  // Until then the room's size still changes, and one of the calls checks it.
  await waitFor('the room in the place of the home page', 15_000, async () => {
    const homeWindow = (await client.listWindows()).find(({ url }) => url.includes(HOME_PAGE));
    return homeWindow?.isVisible === false;
  });
  const result = (await client.run(page.id, 'callAll()')) as { calls: number; differences: string[] };
  await photograph('classroom-calls');
  assert.equal(result.differences.join('\n'), '');
  const recordScript = `navigator.mediaDevices.getUserMedia({ audio: true, video: true }).then(({ id }) => id)`;
  assert(await client.run(page.id, recordScript), 'it may use camera and microphone');
  await client.run(page.id, 'void EV2Client.invokeMethod.exitClassRoom()');
  await client.waitForAnnouncement('CLASS_EXIT');
  settings.courseRules.cfg = [];
  return `${result.calls} calls`;
}
