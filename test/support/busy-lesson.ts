/** Downloads a lesson without end, for a test that kills it: `<address of the playlist> <bytes>`. */
import { setTimeout as sleep } from 'node:timers/promises';
import { userSettingManager } from '../../src/base/files/user-settings';
import { localData } from '../../src/base/store/local-data';
import { LectureDownloader } from '../../src/courseware/offline/lesson-download';
import {
  cacheOfflineData2LocalData,
  removeOffLineLectureFiles,
} from '../../src/courseware/offline/lesson-store';
import { ILectureDownloadListStatus, LectureDownloadType } from '../../src/vocabulary';

const [url = '', fileSize = '0'] = process.argv.slice(2);
const request = {
  id: 'lesson',
  type: LectureDownloadType.MIXROOM,
  url,
  extInfo: { uid: 7, fileSize: Number(fileSize) },
};

await userSettingManager.initialize();
console.log('ready');
for (let round = 0; ; round++) {
  const result = await new LectureDownloader(request, { onProgress() {}, onInfo() {} }).start();
  if (result.outcome === 'whole') {
    cacheOfflineData2LocalData({ ...request, ...result.file, status: ILectureDownloadListStatus.FINISH });
    localData.flushSync();
    console.log('whole');
  }
  // The lesson stays whole for a moment, so that the test also finds it so.
  await sleep(300);
  // After every third round the lesson is removed, so that the next round begins with nothing.
  if (round % 3 === 2) await removeOffLineLectureFiles('7', ['lesson']);
}
