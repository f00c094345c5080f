import { join } from 'node:path';
import { endpoints, runtimeConfig, STATIC_PATH } from '../../config';
import { desktop } from '../../shell';
import { responseCode } from '../../vocabulary';
import { inBackground } from '../log/background';
import { UpdateSystemTimeLog } from '../log/logger';
import { appState, STATE } from '../store/state-hub';
import { dateFormat } from '../tools/dates';
import { failureText } from '../tools/failures';
import { netRequest } from './net-request';
import { getNtpTime } from './ntp';
import { dateOf } from './server-offset';

const MAX_COUNTER = 3;
/** Two hours, in milliseconds. */
const DIFF_TIME = 7_200_000;

/** Status of a clock that has to be set. */
const MUST_BE_SET = '1';

interface ClockSources {
  /** The site's Date header; nothing when the answer has none or isn't a plain success. */
  fetchSiteDate(url: string): Promise<string | undefined>;
  fetchNtpTime(): Promise<Date>;
  notify(body: string): void;
}

async function fetchSiteDate(url: string): Promise<string | undefined> {
  const response = await netRequest(url);
  await response.text();
  if (response.statusCode !== responseCode.SUCCESS) return undefined;
  const date = dateOf(response.headers);
  UpdateSystemTimeLog.info(`查询 network 时间成功, url ${url}, headers date: ${date}`);
  return date;
}

const notify = (body: string) =>
  desktop.notify({ title: '友情提示', body, icon: join(STATIC_PATH, runtimeConfig.icon) });

/** Compares the computer's clock with others once, at start-up. If it is far off, the student is asked to set it. */
export class UpdateNtpDate {
  private counter = 0;

  constructor(
    private readonly testUrl: readonly string[] = endpoints.clocks,
    private readonly sources: ClockSources = {
      fetchSiteDate,
      fetchNtpTime: () => getNtpTime(endpoints.ntpServers),
      notify,
    },
  ) {}

  _bootstrap(): void {
    inBackground('clock check', this._getNetWorkTime(this.testUrl[0]!));
  }

  /** Goes on to the next site when one fails, and to the time servers after the third. */
  async _getNetWorkTime(url: string): Promise<void> {
    let date: string | undefined;
    try {
      date = await this.sources.fetchSiteDate(url);
    } catch (error) {
      this.counter++;
      UpdateSystemTimeLog.error(`查询 network 时间失败, error detail: ${failureText(error)}`);
      const nextUrl = this.testUrl[this.counter];
      return nextUrl && this.counter < MAX_COUNTER ? this._getNetWorkTime(nextUrl) : this._getNtpTime();
    }
    if (date) this._diff(date);
  }

  async _getNtpTime(): Promise<void> {
    try {
      this._diff(await this.sources.fetchNtpTime());
    } catch (error) {
      UpdateSystemTimeLog.error(`获取 NtpTime 失败, error detail: ${failureText(error)}`);
    }
  }

  _diff(date: string | Date): void {
    const referenceTime = new Date(date).getTime();
    if (Number.isNaN(referenceTime)) return;
    const now = Date.now();
    const diff = referenceTime - now;
    const localTime = dateFormat(now);
    appState.setState(STATE.APP.NTP_DIFF_TIME, diff);
    UpdateSystemTimeLog.info(`NTP时间：${dateFormat(referenceTime)} 本地时间：${localTime}, 时间差:${diff}`);
    if (Math.abs(diff) <= DIFF_TIME) return;
    this.sources.notify(
      `您好，您本地时间(${localTime})与北京时间有较大差异，请您修改后再上课，以免影响您的上课体验！`,
    );
    appState.setState(STATE.APP.DIFF_TIME_STATUS, MUST_BE_SET);
  }
}

export const updateNtpDate = new UpdateNtpDate();
