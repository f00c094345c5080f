import { type ShellCookies, shellCookies } from '../base/http/cookies';
import { siteOf } from '../base/http/service-sites';
import { inBackground } from '../base/log/background';
import { APPInitLog } from '../base/log/logger';
import { appState, STATE } from '../base/store/state-hub';
import { CORE_DOMAIN, runtimeConfig } from '../config';
import type { Cookie } from '../shell/types';
import { SESSION_COOKIE, TIPS } from '../vocabulary';
import { getOnlineURL, replacePublicSite } from './home-address';
import { windowAdapter } from './window-adapter';

/** Origin of the page in the home window, or of the home page that it would show. */
function getHomeOrigin(): string {
  const url = windowAdapter.beforeClassMainWindow()?.page.url ?? '';
  const origin = URL.canParse(url) ? new URL(url).origin : 'null';
  return origin === 'null' ? new URL(replacePublicSite(getOnlineURL())).origin : origin;
}

/**
 * Finds the session cookie. That of the host itself comes first: one for the whole domain may be of an earlier session.
 */
async function findSessionCookie(url: string, cookies: ShellCookies): Promise<Cookie | undefined> {
  const sessionCookies = (await cookies.get(url)).filter(({ name }) => name === SESSION_COOKIE);
  return sessionCookies.find(cookie => !isForWholeDomain(cookie)) ?? sessionCookies[0];
}

const isForWholeDomain = ({ domain }: Cookie) => domain?.startsWith('.');

/** Keeps the cookie text that the main process sends with its own requests. */
export class SessionHandle {
  constructor(private readonly cookies = shellCookies) {}

  /** Without a value, the session is taken from the home page's cookies. */
  async handleLogined(sessionId: string): Promise<true> {
    this.updateCookie(`${SESSION_COOKIE}=${sessionId || (await this.readHomeSession())}`);
    return true;
  }

  updateCookie(text: string): void {
    APPInitLog.debug('UPDATE COOKIE', [...pairsOf(text).keys()]);
    const currentText = appState.getState(STATE.USER.COOKIE);
    const mergedText = currentText ? mergeCookieText(currentText, text) : text;
    appState.setState(STATE.USER.COOKIE, mergedText);
    APPInitLog.debug('NEW COOKIE', [...pairsOf(mergedText).keys()]);
  }

  private async readHomeSession(): Promise<string> {
    const origin = getHomeOrigin();
    const sessionCookie = await findSessionCookie(origin, this.cookies);
    if (!sessionCookie?.value) APPInitLog.error(`本次登录未找到cookie, origin=${origin}`);
    return sessionCookie?.value ?? '';
  }
}

export const sessionHandle = new SessionHandle();

/** Merges two cookie texts. A known name keeps its place and gets the new value; new names follow. */
export function mergeCookieText(currentText: string, addedText: string): string {
  const pairs = new Map([...pairsOf(currentText), ...pairsOf(addedText)]);
  return [...pairs].map(([name, value]) => `${name}=${value}`).join(';');
}

function pairsOf(text: string): Map<string, string> {
  const pieces = text.split(';').filter(piece => piece.trim() !== '');
  return new Map(
    pieces.map(piece => {
      const [name = ''] = piece.split('=', 1);
      return [name.trim(), piece.slice(name.length + 1)];
    }),
  );
}

/**
 * Finds the home page's session, and notes whether its host has set it. Called at the start, too: if the service ends the
 * session of the last run with its first answer, the client's copy has to go as well.
 */
export async function noteHomeSession(
  origin = getHomeOrigin(),
  cookies = shellCookies,
): Promise<Cookie | undefined> {
  const homeCookie = await findSessionCookie(origin, cookies);
  appState.setState(STATE.USER.HAS_HOST_SESSION, homeCookie !== undefined && !isForWholeDomain(homeCookie));
  return homeCookie;
}

/** Sets the session cookie so that it is also sent with requests from pages of other sites, such as the classroom's. */
export async function handleSameSite(origin = getHomeOrigin(), cookies = shellCookies): Promise<void> {
  const isCoreSite = CORE_DOMAIN.some(core => siteOf(core) === siteOf(origin));
  const homeCookie = await noteHomeSession(origin, cookies);
  // One for the whole domain may be a copy of an earlier session of the service's main site.
  const isOfMainSite = isCoreSite && (!homeCookie || isForWholeDomain(homeCookie));
  const sessionCookie = isOfMainSite ? await findSessionCookie(CORE_DOMAIN[1], cookies) : homeCookie;
  APPInitLog.debug(
    '[处理 SameSite 属性] - 当前 cookie 值：',
    origin,
    Boolean(sessionCookie),
    sessionCookie?.sameSite,
  );
  if (!sessionCookie) return;

  const { value } = sessionCookie;
  const endOf = (cookie?: Cookie) => (cookie?.value === value && cookie.expirationDate) || 0;
  // The service may have prolonged the session on one of its sites only.
  const end = Math.max(endOf(homeCookie), endOf(sessionCookie));
  for (const url of isCoreSite ? CORE_DOMAIN : [origin]) {
    const existingCookie = await findSessionCookie(url, cookies);
    if (
      existingCookie?.value === value &&
      endOf(existingCookie) >= end &&
      existingCookie.sameSite === 'no_restriction' &&
      isForWholeDomain(existingCookie)
    )
      continue;
    const scope = { url, domain: siteOf(url), path: '/' };
    const access = { httpOnly: true, secure: true, sameSite: 'no_restriction' } as const;
    const expirationDate = end || undefined;
    inBackground(
      'session cookie',
      cookies.set({ name: SESSION_COOKIE, value, expirationDate, ...scope, ...access }),
    );
  }
}

/** Marks a test environment for every page of the service. */
export async function setDefaultTips(
  { tips, appHost } = runtimeConfig,
  cookies = shellCookies,
): Promise<void> {
  if (!tips) return;
  for (const url of [...CORE_DOMAIN.filter(origin => origin !== appHost), appHost]) {
    const isSet = await cookies.set({ url, name: TIPS, value: String(tips), domain: new URL(url).hostname });
    if (!isSet) APPInitLog.error('set cookie error', url);
  }
}
