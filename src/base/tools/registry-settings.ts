import { runtimeConfig } from '../../config';
import { registry } from '../../shell';
import type { RegistryType } from '../../shell/types';

const { appName } = runtimeConfig;

/** Folders that an older client had chosen. */
export const VodeZoruduvSetting = `HKCU\\Software\\${appName}\\VodeZoruduv\\Settings`;
/** The last message version of each classroom connection. */
export const SCSCacheSetting = `HKCU\\SOFTWARE\\${appName}\\VodeZoruduv\\ScsCache`;
export const OrvaneSetting = `HKCU\\Software\\${appName}\\Settings`;

export type RegistryValues = Record<string, { value: string | number | bigint; type: RegistryType }>;

/** The current user's registry. Failures are only logged, so callers must be able to do without it. */
export const BaseRegedit = {
  /** "" when there is no such value. */
  async getRegeditValue(key: string, name: string): Promise<string> {
    try {
      return await registry.read(key, name);
    } catch (error) {
      console.log(`[注册表操作]：获取${key}下${name}出错${error} catch`);
      return '';
    }
  },

  /** A write that is refused is only logged. */
  async setRegeditValue(key: string, values: RegistryValues): Promise<void> {
    try {
      await registry.write(key, values);
    } catch (error) {
      console.log(`[注册表操作]：写入${key}出错`, error);
    }
  },
};
