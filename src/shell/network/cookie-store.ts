import { setTimeout as delay } from 'node:timers/promises';
import { RESERVED_HOST } from '../engine/reserved-addresses';
import type { EngineRecord, EngineSession } from '../engine/session';
import { ShellError } from '../tools/errors';
import { within } from '../tools/time-limit';
import type { Cookie, Cookies } from '../types';
import { cookieToStore, fromEngine, isInDomain, isSentTo, PAST, toEngine } from './cookie-rules';

/** The engine writes its cookies every half a minute, and at once when 512 changes wait; each new value counts as two. */
const CHANGES = 300;
const ANSWER_LIMIT = 3000;
const ATTEMPTS = 3;
/** Answers with cookies come in crowds; one writing serves them all. */
const FLUSH_DELAY = 200;

/** The engine's cookies: what a page stores is sent by the main process and the other way round. */
export class CookieStore implements Cookies {
  private browser: EngineSession | null = null;
  private flushing: Promise<void> | null = null;

  attach(browser: EngineSession): void {
    this.browser = browser;
  }

  async get(filter: Parameters<Cookies['get']>[0]): Promise<Cookie[]> {
    const { cookies } = await this.ask('Storage.getCookies');
    const { url, name, domain, path } = filter;
    return cookies
      .map(fromEngine)
      .filter(
        (cookie: Cookie) =>
          (url === undefined || isSentTo(cookie, url)) &&
          (name === undefined || cookie.name === name) &&
          (domain === undefined || isInDomain(cookie, domain)) &&
          (path === undefined || cookie.path === path),
      );
  }

  async set(cookie: Cookie & { url: string }): Promise<void> {
    await this.ask('Storage.setCookies', { cookies: [toEngine(cookie)] });
  }

  async remove(url: string, name: string): Promise<void> {
    const found = await this.get({ url, name });
    // The domain as it was read: a host's own cookie is another than that of its domain.
    const past = found.map(cookie => ({
      ...toEngine({ ...cookie, url }),
      domain: cookie.domain,
      expires: PAST,
    }));
    await this.ask('Storage.setCookies', { cookies: past });
  }

  async clear(): Promise<void> {
    await this.ask('Storage.clearCookies');
  }

  /** From then on the cookies outlive a browser that is killed; one that is closed writes them anyway. */
  flush(): Promise<void> {
    this.flushing ??= delay(FLUSH_DELAY).then(() => {
      this.flushing = null;
      return this.writeNow();
    });
    return this.flushing;
  }

  private async writeNow(): Promise<void> {
    if (!this.isReady) return;
    const expires = Date.now() / 1000 + 3600;
    const change = { name: 'change', url: `https://${RESERVED_HOST}/`, expires };
    const changes = Array.from({ length: CHANGES }, (_, value) => ({ ...change, value: `${value}` }));
    const last = { ...change, value: '', expires: PAST };
    await this.ask('Storage.setCookies', { cookies: [...changes, last] });
  }

  /** Lines of an answer; one that the engine refuses does not take the others with it. */
  async storeLines(lines: readonly string[], url: string): Promise<void> {
    const cookies = lines.flatMap(line => cookieToStore(line, url) ?? []);
    const stored = cookies.map(cookie => this.ask('Storage.setCookies', { cookies: [cookie] }));
    for (const result of await Promise.allSettled(stored)) {
      if (result.status === 'rejected')
        console.warn(`a cookie of ${new URL(url).host} was refused:`, String(result.reason));
    }
  }

  /** The Cookie header of a request to the address; "" before the engine has started. */
  async headerFor(url: string): Promise<string> {
    if (!this.browser) return '';
    const cookies = await this.get({ url });
    return cookies.map(({ name, value }) => `${name}=${value}`).join('; ');
  }

  get isReady(): boolean {
    return this.browser !== null && !this.browser.isClosed;
  }

  /**
   * All requests wait for their cookies. An engine whose network part has crashed meanwhile answers only when it is
   * asked again; one that starts on a slow computer answers late.
   */
  private async ask(method: string, params?: EngineRecord): Promise<EngineRecord> {
    const answers: Promise<EngineRecord>[] = [];
    while (answers.length < ATTEMPTS) {
      answers.push(this.engine.send(method, params));
      const answer = await within(Promise.race(answers), ANSWER_LIMIT);
      if (answer) return answer;
    }
    throw new ShellError('timeout', `${method}: no answer`);
  }

  private get engine(): EngineSession {
    if (!this.browser) throw new ShellError('engine', 'cookies are there once the application is ready');
    return this.browser;
  }
}
