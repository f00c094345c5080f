/** What pages without isolation can call: the common methods, and those that answer such pages in their own way. */
import { IpcLog } from '../../base/logger';
import { appState, STATE } from '../../base/state-hub';
import { getAllPathConfig, runtimeConfig } from '../../config';
import { ExitRoomType } from '../../vocabulary';
import type { DacetClientInvokeMethod, DacetClientListenMethod } from '../../vocabulary/first-generation';
import { leaveClass, quitClient } from './class-and-quit';
import { pingService, systemVersion } from './client-facts';
import { appDataFolder, commonMethods } from './common-methods';
import { openTarget, showTarget } from './desktop-actions';
import { fileDelete } from './file-primitives';
import { uploadFile, uploadMarkedPicture } from './http-for-pages';
import { neighbours } from './neighbours';
import { type PageCall, type PageMethod, readRecord, readText } from './page-call';
import { cleanFolders, savePicture, saveScreenShot } from './pictures';
import { type ProgramResult, startProgram, tryExec, tryExecFile } from './programs';
import { shareData } from './stored-for-pages';

/** Such pages are told "true" whatever became of the program. */
async function answerStarted(
  call: PageCall,
  answer: DacetClientListenMethod,
  run: () => Promise<ProgramResult>,
): Promise<void> {
  const { status, message } = await run();
  if (status !== 0) IpcLog.info('v1', `[${answer}]报错`, message);
  call.answer(answer, true);
}

export const delegateMethods: Partial<Record<DacetClientInvokeMethod, PageMethod>> = {
  ...commonMethods,
  TESTMETHOD: call => call.answer('TESTMETHOD', call.args),
  Login: ({ event, asker, args }) => neighbours.handleLogin(event.page, [asker, [...args]], false),
  ExitClassRoom: ({ asker, args }) => leaveClass(ExitRoomType.fromActionV1, [asker, args]),
  VideoShowExit: ({ asker, args }) => leaveClass(ExitRoomType.fromActionV1Playback, [asker, args]),
  ExitStudentInfo: quitClient,

  IsNetWorkAlive: call => {
    const state = String(appState.getState(STATE.APP.IS_ONLINE));
    if (state === 'online' || state === 'undefined') call.answer('RetIsNetWorkAlive', { isAlive: true });
    if (state === 'offline') call.answer('RetIsNetWorkAlive', { isAlive: false });
  },
  getOSVersion: call => {
    const version = systemVersion();
    call.answer('RetOSVersion', version ? { name: 'RetOSVersion', ...version } : {});
  },
  GetAppInfo: call =>
    call.answer('RetGetAppInfo', {
      ...runtimeConfig,
      na__qel_source__: runtimeConfig.appId,
      allPcPathConfig: getAllPathConfig(),
      uid: appState.getState(STATE.USER.UID),
      systemTypeName: appState.getState(STATE.APP.QEL_SYS_INFO)?.systemTypeName,
    }),
  pingCheck: async call => call.answer('RetPingCheck', await pingService()),
  'GetAppDataTemDirectory ': appDataFolder,

  CacheSharedData: call => {
    const { data, config } = readRecord(call.args[0]) as { data: unknown; config?: { cover?: unknown } };
    try {
      shareData(data, Boolean(config?.cover));
    } catch (error) {
      IpcLog.error('v1', '[cacheData]报错', error);
    }
    call.answer('ReCacheSharedData', true);
  },

  ScreenShot: async call => {
    const [path, ...corners] = call.args;
    const screenShotPath = cleanFolders(readText(path));
    const data = await saveScreenShot(call.window.page, screenShotPath, corners);
    call.answer('RetScreenShot', { isScreenShotSuccess: 0, data, screenShotPath });
  },
  savePic: async call => {
    const [picture, path] = call.args;
    const errMsg = await savePicture(readText(picture), readText(path)).then(
      () => '',
      (error: NodeJS.ErrnoException) => error.code ?? error.message,
    );
    call.answer('RetSavePic', { isSaveSuccess: errMsg === '', errMsg });
  },
  DeletePic: async call => {
    const { result } = await fileDelete(readText(call.args[0]));
    if (result) call.answer('RetDeletePic', { isDeleteSuccess: 0 });
  },
  UploadFile: async call => {
    const [path, fileType] = call.args;
    call.answer('RetUploadFile', { strResponse: await uploadFile(readText(path), fileType) });
  },
  StartUpload: async call => {
    const answer = await uploadMarkedPicture(readText(call.args[0]));
    call.answer('RetUpload', { name: 'RetUpload', strResponse: answer ? JSON.stringify(answer) : answer });
  },

  Explorer: ({ event, args }) => openTarget(event, readText(args[0]), /^http/),
  OpenUrl: async call => {
    await showTarget(call.event, readText(call.args[0]), /http/);
    call.answer('RetOpenUrl', { isOpenUrlSuccess: true });
  },
  PCTrySpawn: call => answerStarted(call, 'RePCTrySpawn', () => startProgram(call.args[0])),
  PCTryExec: call => answerStarted(call, 'RePCTryExec', () => tryExec(readText(call.args[0]))),
  PCTryExecFile: call => answerStarted(call, 'RePCTryExecFile', () => tryExecFile(readText(call.args[0]))),
};
