/** Files, pictures, recordings and programs. The rows of `fileRequests` say which pages may use them. */
import { listByTime } from '../../../base/files/file-system';
import { userSettingManager } from '../../../base/files/user-settings';
import { inBackground } from '../../../base/log/background';
import { IpcLog } from '../../../base/log/logger';
import { messageOf } from '../../../base/tools/failures';
import { KeyedQueue } from '../../../base/tools/keyed-queue';
import { pathStrFormat } from '../../../base/tools/path-format';
import { APP_USER_LOCAL_TEMP_PATH } from '../../../config';
import { downloadFile } from '../../../downloads/zip-download';
import { blobURLQueue, saveFile, uploadBuffer } from '../../../monitoring/uploads/video-upload';
import { refuseLocalNetwork } from '../../../network/rights/nearby';
import { rm } from '../../../shell/tools/held-files';
import type { Page } from '../../../shell/types';
import { FILE_DIR, TargetType } from '../../../vocabulary';
import type {
  fileRequests,
  RecordingRequest,
  ScreenShotAnswer,
  ScreenShotRequest,
  V2HandleResult,
} from '../../../vocabulary/contracts/second-generation';
import { getScreenShot, SaveImg } from '../../../windows/page-capture';
import { openTarget } from '../desktop-actions';
import { dir } from '../file-primitives';
import { listAssets, readFileForPage } from '../package-files';
import { tryExec, tryExecFile, trySpawn } from '../programs-for-pages';
import { uploadFile } from '../uploads-for-pages';
import { readAsBase64 } from './base64-files';
import { AnswerMembers, enveloped, type RoomCall, type RoomHandlers } from './room-call';

const EMPTY_ARG_AND_FALLBACK = { arg: 'empty', fallback: '' } as const;

export const fileHandlers: RoomHandlers<typeof fileRequests> = {
  videoSaveFromRoom: saveRecording,
  EV2ScreenShot: answerScreenShot,
  EV2SaveImg: enveloped((_, picture) => SaveImg(picture)),
  EV2GetScreenShotPath: enveloped(
    () => userSettingManager.getSetting(FILE_DIR.screenShot),
    EMPTY_ARG_AND_FALLBACK,
  ),
  EV2DeletePic: enveloped((_, { path }) => inBackground('EV2DeletePic', rm(pathStrFormat(path)))),
  EV2GetAppDataTempDirectory: enveloped(async () => {
    const { result, err } = await dir(APP_USER_LOCAL_TEMP_PATH);
    if (!result) throw new Error(err);
    return { path: APP_USER_LOCAL_TEMP_PATH };
  }),
  GetChildrenPath: enveloped((_, { parentPath, desc = true }) => listByTime(parentPath, 'dir', desc), {
    arg: 'empty',
  }),
  /** `errNo` tells how the download has ended. `errMsg` is "success" even if it has failed. */
  PCDownloadFile: enveloped(async (_, { config }) => {
    await refuseLocalNetwork(config.url);
    const { status, data } = await downloadFile(config);
    return new AnswerMembers({ errNo: status, data });
  }, EMPTY_ARG_AND_FALLBACK),
  EV2FileReader: ({ channel }, file) => readFileForPage(channel, file),
  AssetsCheck: (_, path) => listAssets(path),
  EV2ReadFileAsBase64: (_, path) => readAsBase64(path),
  EV2UploadFile: uploadForPage,

  EV2Explorer: ({ event }, { url }) => {
    IpcLog.info('Explorer:默认浏览器打开URL', url);
    inBackground('EV2Explorer', openTarget(event, url, /^http/i));
  },
  // Pages are told "true" whatever becomes of the program.
  PCTrySpawn: (_, program) => answerTrueAtOnce(trySpawn(program)),
  PCTryExec: (_, command) => answerTrueAtOnce(tryExec(command)),
  PCTryExecFile: async (_, program) => {
    await tryExecFile(program);
    return true as const;
  },
};

/** Uploads a file. The page gets no answer if that fails. */
async function uploadForPage(
  { channel: funcName }: RoomCall,
  arg: { filePath?: string; fileType?: string },
): Promise<V2HandleResult | undefined> {
  const { filePath = '', fileType = '' } = arg;
  IpcLog.info('v2', '文件上传', filePath, fileType);
  try {
    const data = await uploadFile(filePath, fileType);
    IpcLog.info('v2', '文件上传成功');
    return { funcName, arg, errNo: 0, errMsg: 'success', data };
  } catch (error) {
    IpcLog.error('v2', '文件上传失败', messageOf(error));
    return undefined;
  }
}

function answerTrueAtOnce(outcome: Promise<unknown>): true {
  inBackground('program', outcome);
  return true;
}

async function answerScreenShot(call: RoomCall, options: ScreenShotRequest): Promise<ScreenShotAnswer> {
  const { filePath, bufferData } = await getScreenShot(
    { page: findPageToCapture(call, options) },
    options as object,
  );
  const base64 = Buffer.from(bufferData).toString('base64');
  return { filePath, bufferData, isScreenShotSuccess: 0, base64 };
}

function findPageToCapture({ window, views }: RoomCall, options: ScreenShotRequest): Page {
  if (options.containerType === TargetType.BW) return window.page;
  const page = views.getBrowserViewPageContents({ id: options.containerId, name: options.containerName });
  if (!page) throw new Error('无法确定截图区域：既没有指定rect参数，也无法获取窗口边界信息');
  return page;
}

/** A page may send a recording again while it is still being uploaded. Both would use the same files on the disk. */
const recordingQueue = new KeyedQueue();

/** Fetches the recording from the window's page, makes an MP4 file of it and sends that to the storage. */
async function saveRecording(
  { channel, room }: RoomCall,
  recording: RecordingRequest,
): Promise<V2HandleResult<{ filename: string }> | undefined> {
  const { file: address, credentials, bucket, appId, regionName: Region, filename: originalName } = recording;
  const filename = originalName.replace('webm', 'mp4');
  const answerWith = (errNo: 0 | 1) => ({
    funcName: channel,
    errNo,
    errMsg: errNo === 0 ? 'success' : 'error',
    data: { filename },
  });
  if (!room) return undefined;
  try {
    blobURLQueue.add(address);
    const bytes = await blobURLQueue.processTask(room);
    if (!bytes) return undefined;
    return await recordingQueue.run(filename, async () => {
      const { localPath } = await saveFile(bytes, originalName);
      if (!localPath) return undefined;
      const uploadOptions = { ...credentials, Bucket: `${bucket}-${appId}`, Region };
      const { result } = await uploadBuffer(uploadOptions, localPath, filename);
      return answerWith(result ? 0 : 1);
    });
  } catch (error) {
    console.error('videoSaveFromRoom failed:', { filename: originalName, error: messageOf(error) });
    return answerWith(1);
  }
}
