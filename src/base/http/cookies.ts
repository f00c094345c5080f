import { network } from '../../shell';
import type { Cookie } from '../../shell/types';
import { CookieLog } from '../log/logger';
import { failureText } from '../tools/failures';

type CookieFilter = Pick<Cookie, 'domain' | 'path'> & { name?: string };

/** The browser's cookies. Failures are logged and answered, never thrown. */
export class ShellCookies {
  constructor(private readonly store = network.cookies) {}

  /** An empty list also when the store can't be read. */
  async get(url: string, params: CookieFilter = {}): Promise<Cookie[]> {
    const filter = { url, ...params };
    try {
      const cookies = await this.store.get(filter);
      CookieLog.debug('获取cookie成功', url, filter);
      return cookies;
    } catch (error) {
      CookieLog.error('获取cookie失败', url, filter, failureText(error));
      return [];
    }
  }

  async set(details: Cookie & { url: string }): Promise<boolean> {
    const { value: _secret, ...loggedDetails } = details;
    try {
      await this.store.set(details);
      CookieLog.info('设置cookie成功', loggedDetails);
      return true;
    } catch (error) {
      CookieLog.error('设置cookie失败', loggedDetails, failureText(error));
      return false;
    }
  }

  async remove(url: string, name: string): Promise<boolean> {
    try {
      await this.store.remove(url, name);
      CookieLog.info(`移除cookie成功 url:${url}, name:${name}`);
      return true;
    } catch (error) {
      CookieLog.info(`移除cookie失败 url:${url}, name:${name}, 错误详情:${failureText(error)}`);
      return false;
    }
  }

  flushStore(): Promise<void> {
    return this.store.flush();
  }
}

export const shellCookies = new ShellCookies();
