/** Files of the student's computer: the folder for pictures, and downloads. */
import type { DacetClientApi } from '../../../src/bridge/page/api';
import { ILectureDownloadCodeNo, LectureDownloadType } from '../../../src/vocabulary/downloaded-lessons';
import { FILE_DIR } from '../../../src/vocabulary/files';
import { createClientDownloads } from '../../downloads/client-downloads';
import type { PlaybackDownloadItem } from '../../downloads/lessons';
import type { PlugIn } from './plug-in';

interface Download extends PlaybackDownloadItem {
  onFinishedCallback: string;
  onProgressCallback: string;
}
interface Parameters extends Download {
  uid: string;
  fileList: { id: string }[];
}
type Answer = object | undefined;

const { SUCCESS, UserPause, DISKError } = ILectureDownloadCodeNo;
/** The `liveStage` of the lecturer's room. */
const LECTURER_STAGE = 1;
/** Pages know these numbers; any other one means that the download has failed. */
const RESULT_CODES: Readonly<Record<number, number>> = { [SUCCESS]: 0, [UserPause]: 200, [DISKError]: 209 };

export const fileManager: PlugIn = (_element, sendAnswer) => {
  const { DacetClient: client } = globalThis as unknown as { DacetClient: DacetClientApi };
  const files = client.openContextBridge ? client.FileManager : new client.FileManager();
  const downloads = createClientDownloads(client);

  const findFolder = (type: string) =>
    new Promise<string>(resolve => {
      files.getDir({ type }, ({ data }: { data?: { path?: string } }) => resolve(data?.path ?? ''));
    });
  const readFreeSpace = (path: string) =>
    new Promise<object>(resolve => {
      files.checkDiskSpace({ path }, ({ data }: { data: object }) => resolve(data));
    });

  const methods: Record<string, (parameters: Parameters) => Promise<Answer>> = {
    getImgDir: async () => ({ getImgDir: await findFolder(FILE_DIR.screenShot) }),
    checkDiskSpace: async () => readFreeSpace(await findFolder(FILE_DIR.cacheVideo)),
    getTotalCache: async ({ uid }) => ({ fileList: (await downloads.listLessons(uid)) ?? [] }),
    async removeItem({ uid, fileList }) {
      const ids = fileList.map(({ id }) => String(id));
      const removedIds = await downloads.remove(uid, ids);
      return { id: ids[0], fileList: removedIds.map(id => ({ id })) };
    },
    async stopDownload({ id }) {
      await downloads.stop(String(id));
      return { id };
    },
    async startDownload(download) {
      await start(download);
      return undefined;
    },
  };

  async function start({ onFinishedCallback, onProgressCallback, ...item }: Download) {
    const type = item.type ?? LectureDownloadType.SANLIVE;
    // The lecturer's film is the lesson's own; the client fetches those of the other rooms with it.
    const room = item.files?.find(({ liveStage }) => liveStage === LECTURER_STAGE) ?? item.files?.[0];
    const url = item.url ?? (room?.url as string);
    await downloads.start({ ...item, url, type, id: String(item.id) }, event => {
      if (event.type === 'progress') {
        sendAnswer(onProgressCallback, { ...event, current: event.current ?? event.downloaded });
      } else {
        const { id, code, path } = event;
        sendAnswer(onFinishedCallback, { id, result: RESULT_CODES[code] ?? code, path });
      }
    });
  }

  return (message: string) => {
    const { method, parameters, callback } = JSON.parse(message);
    methods[method]?.(parameters).then(
      answer => answer && sendAnswer(callback, answer),
      error => console.error('[playback]', method, error),
    );
  };
};
