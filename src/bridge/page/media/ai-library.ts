/** `AILib`: finds the AI model of a lesson, downloads another one, and stores which stage the model has reached. */

import type { LocalCommonData } from '../../../base/class-data/local-common-data';
import { messageOf } from '../../../base/tools/failures';
import type { EV2Client } from '../room/ev2-client';

interface ModelPlace {
  modifyTime: number;
  path: string;
}

export interface AiHost {
  invokeMethod: Pick<
    EV2Client['invokeMethod'],
    'getPCPathConfig' | 'getMemoryData' | 'downloadFile' | 'executeMethod'
  >;
  /** Read this only when it is needed, because the page has to wait for its copy of the data. */
  readonly common: Pick<LocalCommonData, 'getAIConfig' | 'setAiStatus'>;
}

/** Whether the path has only Latin-1 letters. The model's own library can't read other paths. */
const isReadablePath = (path: unknown): path is string =>
  typeof path === 'string' && path !== '' && [...path].every(letter => letter.charCodeAt(0) <= 255);

export function createAiLibrary(host: AiHost) {
  const { invokeMethod } = host;
  const getPaths = async () => (await invokeMethod.getPCPathConfig()) as Record<string, string>;
  const placeOf = (path: string): ModelPlace[] => [{ modifyTime: Date.now(), path }];

  async function getBackupPath(): Promise<string> {
    try {
      return (await getPaths()).APP_EXE_ROOT_PATH ?? '';
    } catch (error) {
      console.log(messageOf(error));
      return '';
    }
  }

  return {
    getBackupPath,

    async getMd5Paths(): Promise<ModelPlace[]> {
      const backupPath = await getBackupPath();
      const path = await invokeMethod.getMemoryData('room.aiModelPath');
      if (isReadablePath(path) && host.common.getAIConfig().path !== 'origin') {
        return placeOf(path.replaceAll('\\', '/'));
      }
      console.log(`AIModelPath  ${path} has chinese or undefined , use backup path`, backupPath);
      return placeOf(backupPath);
    },

    /** `data` is the folder of the model; "" when it could not be had. */
    async download(url: string, md5: string): Promise<{ data: string; status: 0 }> {
      if (!/^[\da-z]+$/i.test(md5)) return { data: '', status: 0 };
      const { APP_USER_LOCAL_LECTURE_PATH: lecturesPath, APP_USER_LOCAL_DOWNLOAD_PATH: downloadsPath } =
        await getPaths();
      const filename = `5_${md5}`;
      const answer = await invokeMethod.downloadFile({
        url,
        directory: `${lecturesPath}/AI/${filename}`,
        tempDirectory: `${downloadsPath}/5`,
        filename,
      });
      const data = typeof answer === 'string' ? answer : '';
      if (data) await invokeMethod.executeMethod('decryptAI', data);
      return { data, status: 0 };
    },

    setAiStage(stage: number): void {
      try {
        host.common.setAiStatus(stage);
      } catch (error) {
        console.log('setAiStage error:', messageOf(error));
      }
    },
  };
}
