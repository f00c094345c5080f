import { compress } from '../files/archives';
import { FolderLog } from '../log/logger';
import { failureText } from '../tools/failures';

/** Packs folders; a failure is only logged. */
export class ZipHelper {
  /** Packs the folder into a file beside it that has its name and ".zip". */
  async zip(target: string, callback?: () => void): Promise<void> {
    try {
      FolderLog.info('添加', target);
      await compress(target, `${target}.zip`, 'zip', { ignoreBase: true });
      FolderLog.info('文件写入到Zip包,开始执行回调');
      callback?.();
    } catch (error) {
      FolderLog.info(`文件压缩执行错误， 错误详情: ${failureText(error)}`);
    }
  }

  unzip(_target: string): never {
    throw new Error('Method not implemented.');
  }
}

export const zipHelper = new ZipHelper();
