/** Which client a page runs in. */
import type { RoomHost } from './host';

export interface AppInfo {
  versionCode?: string | number;
  version?: string;
  os?: string;
  appId?: string;
  appName?: string;
  [fact: string]: unknown;
}

export const EDITIONS = {
  PIRNA: { appName: 'Pirna', appId: 'zivuzevi' },
  ORVANE: { appName: 'Orvane', appId: 'dozider' },
  ORVANEAPP: { appName: 'OrvaneAPP', appId: 'zodirizaz' },
} as const;

const PRODUCT_PATTERN =
  /V_elmora_vc\/(?<versionCode>\d+)\s+V_elmora_vcname\/(?<version>[\d.]+)\s+appId\/(?<appId>[\w-]+)(?:\s+appName\/(?<appName>\w+))?/;
const SYSTEM_PATTERN = /Macintosh|Windows NT/;
const SYSTEM_NAMES: Readonly<Record<string, string>> = { Macintosh: 'macOS_stu', 'Windows NT': 'win_stu' };

export class AppKernel {
  private appName: string | null = null;
  private appId: string | null = null;

  constructor(private readonly host: Pick<RoomHost, 'system'>) {}

  /** Never fails: a page outside the client belongs to the main edition on Windows. */
  async getAppInfo(): Promise<AppInfo> {
    try {
      const { data } = await this.host.system.getAppInfo();
      const info = data as AppInfo;
      this.log('EV2 getAppInfo', info);
      return info.versionCode ? info : { ...info, ...this.getUserAgent() };
    } catch (error) {
      this.log('EV2 getAppInfo has error', error);
      return { ...EDITIONS.ORVANE, os: 'win_stu' };
    }
  }

  async getAppId(): Promise<string> {
    this.appId ||= await this.readField('getAppId', 'appId');
    return this.appId;
  }

  async getAppName(): Promise<string> {
    this.appName ||= await this.readField('getAppName', 'appName');
    return this.appName;
  }

  async isPirna(): Promise<boolean> {
    return (await this.getAppName()) === EDITIONS.PIRNA.appName;
  }

  async isWinOS(): Promise<boolean> {
    return (await this.getAppInfo()).os === 'win_stu';
  }

  isMac(): boolean {
    return SYSTEM_PATTERN.exec(navigator.userAgent)?.[0] === 'Macintosh';
  }

  /** What the client says of itself in the user agent. */
  getUserAgent(): AppInfo {
    const product = PRODUCT_PATTERN.exec(navigator.userAgent)?.groups ?? {};
    const system = SYSTEM_PATTERN.exec(navigator.userAgent)?.[0] ?? '';
    if (!product.appId || !system) this.log('[getUserAgent] Invalid userAgent string');
    const { versionCode = '', version = '', appId = '', appName = '' } = product;
    return { versionCode, version, appId, appName, os: SYSTEM_NAMES[system] ?? 'unknown' };
  }

  log(...values: unknown[]): void {
    console.log('[kernel]:', ...values);
  }

  private async readField(methodName: string, field: 'appId' | 'appName'): Promise<string> {
    const value = (await this.getAppInfo())[field] ?? '';
    this.log(methodName, value);
    return value;
  }
}
