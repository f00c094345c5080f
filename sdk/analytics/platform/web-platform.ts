/** What this package needs of the browser: system information, storage, and sending records. */
import { recordOf } from '../../native/record-of';
import { attempt, statsConsole } from '../console';
import { type Fields, isRecord } from '../records';
import { getConfigurationUrl, type StatsEnv } from '../settings';
import { resolveWithin } from '../within';
import { createClientId } from './client-id';
import { localStore } from './local-store';
import { recEncode } from './masking';
import { type NativeChannel, NativeLog } from './native-log';
import { PendingRequest, queryOf, type RequestOptions } from './request';
import { readBrowserKernel, readDeviceFamily, readNetworkType, readSystemVersion } from './user-agent';

/** How long records wait for the configuration host to say whether they are masked. */
const MASKING_LIMIT_MS = 3000;
const STORE_PREFIX = '__qm_';

interface LogRequest {
  url: string;
  env?: StatsEnv;
  data: Fields;
  logH5Flag?: boolean;
}

export class WebPlatform {
  readonly native: NativeLog;
  private readonly store = localStore();
  private whenMaskingKnown: Promise<boolean> | undefined;
  private whenLeft: Promise<true> | undefined;

  constructor(readonly channel: NativeChannel) {
    this.native = new NativeLog(channel);
    void this.native.canLogWithApp();
  }

  request(options: RequestOptions): PendingRequest {
    return new PendingRequest(options);
  }

  getSystemInfo() {
    const { userAgent } = navigator;
    return {
      family: readDeviceFamily(userAgent),
      version: readSystemVersion(userAgent),
      screenWidth: screen.availWidth,
      screenHeight: screen.availHeight,
      browser: readBrowserKernel(userAgent),
      networkType: readNetworkType(userAgent),
    };
  }

  getCUID(): string {
    const storedId = this.getStore('cuid');
    if (storedId) return storedId;
    const newId = createClientId();
    this.setStore('cuid', newId);
    return newId;
  }

  getStore(key: string): string | null {
    return this.store.getItem(STORE_PREFIX + key);
  }

  /** If the storage is full, the entry is lost and the error only logged. */
  setStore(key: string, value: string): void {
    attempt('store error', () => this.store.setItem(STORE_PREFIX + key, value));
  }

  /** Resolves when the record has been handed to the app or the browser; whether it arrives is not known. */
  async sendLog({ url, env, data, logH5Flag }: LogRequest): Promise<void> {
    const isSentByApp = this.native.canLogWithAppFlag && !logH5Flag;
    statsConsole.log('canLogWithAppFlag: ', isSentByApp);
    if (isSentByApp) return this.native.send(data);
    this.whenMaskingKnown ??= this.requestMaskingSwitch(env);
    this.whenLeft ??= whenPageLeft();
    const record = flatten(data);
    const recordToSend = (await Promise.race([this.whenMaskingKnown, this.whenLeft]))
      ? recEncode(record)
      : record;
    // An image is fetched from another origin without a preflight request.
    new Image().src = `${url}?${queryOf(recordToSend)}`;
  }

  /**
   * Asks whether telephone numbers are masked, once per page. Every record waits for the answer, otherwise the first
   * ones would show the numbers that later ones mask.
   */
  private async requestMaskingSwitch(env?: StatsEnv): Promise<boolean> {
    const url = getConfigurationUrl(this.getStore('ruleDomain') ?? '', 'EncodeSwitch', env);
    const request = Promise.resolve(this.request({ url }));
    const pendingAnswer = request.catch(error => console.error('get switch error', error));
    const answer = await resolveWithin<unknown>(pendingAnswer, MASKING_LIMIT_MS, undefined);
    const state = isRecord(answer) ? Number(answer.state ?? 0) : 0;
    statsConsole.log('state: ', state);
    return state !== 0;
  }
}

/**
 * Resolves when the page is left or hidden. Records that still wait for `requestMaskingSwitch` are then sent masked,
 * because the page may never run again.
 */
const whenPageLeft = () =>
  new Promise<true>(resolve => {
    const leave = () => resolve(true);
    addEventListener('pagehide', leave);
    document.addEventListener('visibilitychange', () => document.hidden && leave());
  });

/** Writes nested records as JSON, because collectors take only flat ones. A circular record becomes an empty text. */
const flatten = (record: Fields): Fields =>
  recordOf(Object.entries(record).map(([name, value]) => [name, isRecord(value) ? toJson(value) : value]));

function toJson(value: Fields): string {
  try {
    return JSON.stringify(value);
  } catch {
    return '';
  }
}
