import { isUtf8 } from 'node:buffer';
import { setTimeout as delay } from 'node:timers/promises';
import { RESERVED_HOST } from '../engine/reserved-addresses';
import type { EngineCalls, EngineSession } from '../engine/session';
import { ShellError } from '../tools/errors';
import { inBackground } from '../tools/in-background';
import { within } from '../tools/time-limit';
import type { Cookie, Cookies } from '../types';
import {
  fromEngineCookie,
  isInDomain,
  isSentTo,
  PAST_DATE,
  parseCookieLine,
  toEngineCookie,
} from './cookie-rules';

/**
 * This many changes make the engine write its cookies to the disk. It does that every 30 seconds, and at once when 512
 * changes are pending; each new value counts as two.
 */
const CHANGES_TO_FLUSH = 300;
const ANSWER_LIMIT_MS = 3000;
const MAX_ATTEMPTS = 3;
/** The engine keeps no more for one site. */
const MAX_COOKIES_PER_SITE = 180;
/** Responses with cookies come in bursts, and one write is enough for all of them. */
const FLUSH_DELAY_MS = 200;
/** What the engine makes of the bytes 0x80 to 0x9f in a header. */
const WINDOWS_1252_LETTERS = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';

/** The engine's cookies: what a page stores is sent by the main process and the other way round. */
export class CookieStore implements Cookies {
  private browser: EngineSession | null = null;
  private pendingFlush: Promise<void> | null = null;

  constructor(private readonly isTrustedUrl: (url: string) => boolean = () => false) {}

  attach(browser: EngineSession): void {
    this.browser = browser;
    inBackground(this.removeForgeableCookies());
  }

  /**
   * Whether anybody in the same network can answer at this address of the service: it is one of plain http, although the
   * service uses https.
   */
  private isForgeable(url: string): boolean {
    return !this.isTrustedUrl(url) && this.isTrustedUrl(url.replace(/^http:/, 'https:'));
  }

  /** Deletes the cookies from such addresses. They may sign the student in as somebody else, or keep him out. */
  private async removeForgeableCookies(): Promise<void> {
    const { cookies } = await this.callEngine('Storage.getCookies');
    const expiredCookies = cookies.flatMap(({ name, value, domain, path, sourceScheme }) => {
      const url = `http://${domain.replace(/^\./, '')}${path}`;
      const mayBeForged = sourceScheme === 'NonSecure' && this.isForgeable(url);
      return mayBeForged ? { name, value, domain, path, url, expires: PAST_DATE } : [];
    });
    // One by one, because the engine refuses a whole list for one cookie in it.
    await Promise.allSettled(
      expiredCookies.map(cookie => this.callEngine('Storage.setCookies', { cookies: [cookie] })),
    );
  }

  async get(filter: Parameters<Cookies['get']>[0]): Promise<Cookie[]> {
    const { cookies } = await this.callEngine('Storage.getCookies');
    const { url, name, domain, path } = filter;
    return cookies
      .map(fromEngineCookie)
      .filter(
        cookie =>
          (url === undefined || isSentTo(cookie, url)) &&
          (name === undefined || cookie.name === name) &&
          (domain === undefined || isInDomain(cookie, domain)) &&
          (path === undefined || cookie.path === path),
      );
  }

  async set(cookie: Cookie & { url: string }): Promise<void> {
    await this.callEngine('Storage.setCookies', { cookies: [toEngineCookie(cookie)] });
  }

  async remove(url: string, name: string): Promise<void> {
    const cookies = await this.get({ url, name });
    // The domain stays as it was read: a cookie of "school.test" alone and one of ".school.test", with all hosts
    // below it, are different cookies.
    const expiredCookies = cookies.map(cookie => ({
      ...toEngineCookie({ ...cookie, url }),
      domain: cookie.domain,
      expires: PAST_DATE,
    }));
    await this.callEngine('Storage.setCookies', { cookies: expiredCookies });
  }

  async clear(): Promise<void> {
    await this.callEngine('Storage.clearCookies');
  }

  /**
   * Writes the cookies to the disk, so that they survive if the browser is killed. A browser that is closed normally
   * writes them anyway.
   */
  flush(): Promise<void> {
    this.pendingFlush ??= delay(FLUSH_DELAY_MS).then(() => {
      this.pendingFlush = null;
      return this.writeNow();
    });
    return this.pendingFlush;
  }

  private async writeNow(): Promise<void> {
    if (!this.isReady) return;
    const expires = Date.now() / 1000 + 3600;
    const change = { name: 'change', url: `https://${RESERVED_HOST}/`, expires };
    const changes = Array.from({ length: CHANGES_TO_FLUSH }, (_, value) => ({
      ...change,
      value: `${value}`,
    }));
    const removal = { ...change, value: '', expires: PAST_DATE };
    await this.callEngine('Storage.setCookies', { cookies: [...changes, removal] });
  }

  /**
   * Stores the "Set-Cookie" lines of a response one by one, so that a line that the engine refuses doesn't affect the
   * others. `sentAt` is the response's "Date" header. With `onlyUpdate`, only cookies that the engine has just stored by
   * itself are stored again, with the attributes that frames need.
   */
  async storeLines(
    lines: readonly string[],
    url: string,
    sentAt?: string,
    onlyUpdate = false,
  ): Promise<void> {
    // The engine keeps such cookies from replacing secure ones, but not if they are stored here.
    if (this.isForgeable(url)) return;
    const storedCookies = onlyUpdate ? await this.get({}) : [];
    const cookies = lines
      .slice(-MAX_COOKIES_PER_SITE)
      .flatMap(line => parseCookieLine(decodeUtf8(line), url, this.isTrustedUrl(url), sentAt) ?? [])
      .filter(
        ({ name, value }) =>
          !onlyUpdate || storedCookies.some(cookie => cookie.name === name && cookie.value === value),
      );
    const calls = cookies.map(cookie => this.callEngine('Storage.setCookies', { cookies: [cookie] }));
    for (const result of await Promise.allSettled(calls)) {
      if (result.status === 'rejected')
        console.warn(`a cookie of ${new URL(url).host} was refused:`, String(result.reason));
    }
  }

  /** The Cookie header of a request to the address; "" before the engine has started. */
  async createHeader(url: string): Promise<string> {
    if (!this.browser) return '';
    const cookies = await this.get({ url });
    return cookies.map(({ name, value }) => `${name}=${value}`).join('; ');
  }

  get isReady(): boolean {
    return this.browser !== null && !this.browser.isClosed;
  }

  /**
   * Repeats a call that isn't answered, because all requests wait for their cookies. An engine whose network process
   * has crashed answers only a new call; an engine that starts on a slow computer answers late.
   */
  private async callEngine<Method extends `Storage.${string}` & keyof EngineCalls>(
    method: Method,
    ...params: EngineCalls[Method]['paramsType']
  ): Promise<EngineCalls[Method]['returnType']> {
    const calls: Promise<EngineCalls[Method]['returnType']>[] = [];
    while (calls.length < MAX_ATTEMPTS) {
      calls.push(this.engine.send(method, ...params));
      const answer = await within(Promise.race(calls), ANSWER_LIMIT_MS);
      if (answer) return answer;
    }
    throw new ShellError('timeout', `${method}: no answer`);
  }

  private get engine(): EngineSession {
    if (!this.browser) throw new ShellError('engine', 'cookies are there once the application is ready');
    return this.browser;
  }
}

/** Headers come with one letter for each byte, but cookies are UTF-8. Any other line stays as it is. */
function decodeUtf8(line: string): string {
  const codes = Array.from(line, letter => {
    const index = WINDOWS_1252_LETTERS.indexOf(letter);
    return index < 0 ? letter.codePointAt(0)! : 0x80 + index;
  });
  const bytes = Buffer.from(codes);
  return codes.every(code => code <= 0xff) && isUtf8(bytes) ? bytes.toString() : line;
}
