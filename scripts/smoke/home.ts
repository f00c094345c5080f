/** The home page loses the network and gets it back. Begins and ends with the student signed in on the home page. */
import { strict as assert } from 'node:assert';
import { HOME_PAGE, type Road, type Step } from './road';

export const homeSteps: Step[] = [
  ['without a network the offline home page takes over', goOffline],
  ['with the network the student is back on the home page', goOnline],
];

const OFFLINE_PAGE = '/new-front-win-client/index.html';

/** What the engine tells the page when the network comes and goes. */
const networkEvent = (name: 'online' | 'offline') => `dispatchEvent(new Event('${name}'))`;

async function goOffline({ client, photograph }: Road) {
  const home = await client.page(HOME_PAGE);
  await client.run(home.id, networkEvent('offline'));
  const { id } = await client.page(OFFLINE_PAGE);
  assert.equal(id, home.id, 'in the same window');
  await client.until(id, `document.body.innerText.includes('网络断开了')`);
  await client.announced('APP_OFFLINE');
  await photograph('offline');
}

async function goOnline({ client, photograph }: Road) {
  const { id } = await client.page(OFFLINE_PAGE);
  await client.run(id, networkEvent('online'));
  await client.page(HOME_PAGE);
  await client.until(id, `document.body.innerText.includes('今天也一起出发吧')`);
  await client.announced('APP_ONLINE');
  await photograph('online-again');
}
