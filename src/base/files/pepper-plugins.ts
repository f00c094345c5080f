import { existsSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { APP_LOG_CONFIG_PATH, apis, runtimeConfig } from '../../config';
import { LocalDataKey } from '../../vocabulary';
import { PPAPILog } from '../log/logger';
import { localData } from '../store/local-data';
import { isWindows } from '../tools/environment';
import { messageOf } from '../tools/failures';

/**
 * No browser loads Pepper plug-ins any more. What is left is a file that describes this client to programs installed
 * beside it, on Windows only.
 */
export class PpapiHandle {
  isEnable(): boolean {
    const disabledFlag = Number(runtimeConfig.disablePPAPI) || 0;
    if (disabledFlag) PPAPILog.info(`PPAPI已被配置禁用，disablePPAPI=${disabledFlag}`);
    return isWindows && !disabledFlag;
  }

  /** An existing file is never rewritten, not even by a newer client. */
  async createPPAPIJson(): Promise<void> {
    const filePath = join(APP_LOG_CONFIG_PATH, 'ppapi.json');
    if (!this.isEnable() || existsSync(filePath)) return;
    try {
      const text = JSON.stringify(requireComplete(describeClient()), null, 2);
      await mkdir(APP_LOG_CONFIG_PATH, { recursive: true });
      await writeFile(filePath, text);
      PPAPILog.info(`ppapi.json文件创建成功，路径：${filePath}`);
    } catch (error) {
      PPAPILog.error(`创建ppapi.json失败：${messageOf(error)}`);
    }
  }
}

export const ppapiHandle = new PpapiHandle();

/** Refuses an incomplete record: the file is never rewritten, so a missing name would stay missing. */
function requireComplete(record: ReturnType<typeof describeClient>) {
  const missingField = (['app-name', 'app-version', 'app-version-code'] as const).find(
    field => !record[field],
  );
  if (!missingField) return record;
  PPAPILog.error(`PPAPI配置缺少必要字段：${missingField}`);
  throw new Error('PPAPI配置验证失败');
}

function describeClient() {
  const { appName, appVersion, appVersionCode } = runtimeConfig;
  const { tel = '0' } = (localData.get(LocalDataKey.APP_INFO) ?? {}) as { tel?: string };
  return {
    'app-name': appName,
    'app-version': `${appVersion}_${appVersionCode}`,
    'app-version-code': appVersionCode,
    tel,
    'crash-url': apis.CRASH,
  };
}
