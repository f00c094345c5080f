/** The home page leads away and loses the network. Begins and ends with the student signed in on the home page. */
import { strict as assert } from 'node:assert';
import { setHomePageHeld } from '../../service/peers/home';
import { type Context, HOME_PAGE, OFFLINE_HOME, type Step } from './context';

export const homeSteps: Step[] = [
  ["a partner's page in a frame leads back to the home page", comeBackFromPartner],
  ['without a network the offline home page takes over', goOffline],
  ['as soon as the service answers the student is back on the home page', goOnline],
];

async function comeBackFromPartner({ client, service }: Context) {
  const { id } = await client.findPage(HOME_PAGE);
  const partnerOrigin = await service.openHost('www.partner.example');
  const backAddress = encodeURIComponent(`${service.origin}${HOME_PAGE}?from=partner`);
  await client.run(
    id,
    `document.body.append(Object.assign(document.createElement('iframe'), { src: '${partnerOrigin}/partner?back=${backAddress}' }))`,
  );
  await client.findPage('from=partner');
  await client.until(id, `document.body.innerText.includes('今天也一起出发吧')`);
}

const LONG_NAME_FITS_CODE = `(() => {
  const [name, refresh] = ['.user-info span', '[aria-label=刷新]'].map(selector => document.querySelector(selector));
  name.textContent = '艾'.repeat(30);
  return name.getBoundingClientRect().right <= refresh.getBoundingClientRect().left;
})()`;

/** Tells the page that the network has gone. The service no longer answers requests for the home page. */
async function goOffline({ client, photograph }: Context) {
  const home = await client.findPage(HOME_PAGE);
  setHomePageHeld(true);
  await client.run(home.id, `dispatchEvent(new Event('offline'))`);
  const { id } = await client.findPage(OFFLINE_HOME);
  assert.equal(id, home.id, 'in the same window');
  await client.until(id, `document.body.innerText.includes('网络连接失败')`);
  await client.waitForAnnouncement('APP_OFFLINE');
  await photograph('offline');
  assert.ok(await client.run(id, LONG_NAME_FITS_CODE), 'a long name leaves the buttons free');
  await client.click(id, '[aria-label=刷新]');
  await client.until(id, `document.body.innerText.includes('正在连接')`);
  await client.click(id, '.cached');
  await client.until(id, `location.hash === '#/cache'`);
}

async function goOnline({ client, photograph }: Context) {
  const { id } = await client.findPage(OFFLINE_HOME);
  setHomePageHeld(false);
  await client.findPage(HOME_PAGE);
  await client.until(id, `document.body.innerText.includes('今天也一起出发吧')`);
  await client.waitForAnnouncement('APP_ONLINE');
  await photograph('online-again');
}
