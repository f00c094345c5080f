/** Whether the host of the service's home page answers, and the cookies that may keep it from doing so. */
import { shellCookies } from '../base/http/cookies';
import { network } from '../shell';
import { SESSION_COOKIE } from '../vocabulary';
import { getOnlineURL, replacePublicSite } from './home-address';

const ANSWER_LIMIT_MS = 10_000;
/** The statuses with which servers refuse a request whose cookies are too long. */
const TOO_LONG_STATUSES = [400, 413, 431];

/** The status with which the home page's host answers; infinite if it doesn't. */
export async function requestHomeStatus(withCookies: boolean): Promise<number> {
  try {
    const answer = await network.request({
      url: createHomeURL(),
      timeout: ANSWER_LIMIT_MS,
      cookies: withCookies,
    });
    await answer.body?.cancel();
    return answer.status;
  } catch {
    return Number.POSITIVE_INFINITY;
  }
}

const createHomeURL = () => replacePublicSite(getOnlineURL());

/**
 * Deletes the home page's cookies, except the session, if its host refuses requests because of them. Any host below the
 * service's domain can set too many, for a year, and the student couldn't delete them.
 */
export async function forgetRefusedCookies(): Promise<void> {
  const areCookiesRefused =
    TOO_LONG_STATUSES.includes(await requestHomeStatus(true)) && (await requestHomeStatus(false)) < 400;
  if (!areCookiesRefused) return;
  const url = createHomeURL();
  for (const { name } of await shellCookies.get(url)) {
    if (name !== SESSION_COOKIE) await shellCookies.remove(url, name);
  }
}
