/** What isolated pages can call: the common methods, and those that answer such pages in their own way. */

import { normalize } from 'node:path';
import { IpcLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { APP_USER_LOCAL_CACHE_PATH, getAllPathConfig, runtimeConfig } from '../../config';
import { home } from '../../home/home-entry';
import { takeStorageSnapshot } from '../../home/home-page';
import { handleLogin, type SignInArgs } from '../../home/sign-in';
import { reportTrialCall } from '../../update/hot/home-trial';
import { ExitRoomType } from '../../vocabulary';
import {
  type DacetClientListenMethod,
  encryptInvokeMethod,
  type IsolatedMethod,
} from '../../vocabulary/first-generation';
import { leaveClass, quitClient } from './class-and-quit';
import { pingService, readSystemVersion } from './client-facts';
import { answerAppDataFolder, commonMethods, createMaximizeMethod, createTintMethod } from './common-methods';
import { openTarget, showTarget } from './desktop-actions';
import { fileDelete } from './file-primitives';
import { type PageMethod, readRecord, readText } from './page-call';
import { savePicture, saveScreenShot } from './pictures';
import { type ProgramResult, tryExec, tryExecFile, trySpawn } from './programs-for-pages';
import { shareData } from './stored-for-pages';
import { uploadFile, uploadMarkedPicture } from './uploads-for-pages';

const createProgramMethod =
  (answerName: DacetClientListenMethod, run: (program: unknown) => Promise<ProgramResult>): PageMethod =>
  async call =>
    call.answer(answerName, (await run(call.args[0])).status === 0);

/** For methods whose calls are only logged. Isolated pages use other channels for what these names promise. */
const onlyLogged: PageMethod = () => {};

export const isolatedMethods: Partial<Record<IsolatedMethod, PageMethod>> = {
  ...commonMethods,
  TESTMETHOD: ({ event }) => reportTrialCall(event.page),
  Login: ({ event, callerId, args }) => handleLogin(event.page, [callerId, args as SignInArgs[1]], true),
  ExitClassRoom: ({ args }) => leaveClass(ExitRoomType.fromActionV1, args),
  VideoShowExit: ({ args }) => leaveClass(ExitRoomType.fromActionV1Playback, args),
  ExitStudentInfo: ({ window }) => {
    takeStorageSnapshot(window.page);
    quitClient();
  },

  Max: createMaximizeMethod(isMaximized =>
    IpcLog.info(isMaximized ? '课前窗口最大化操作' : '课前窗口恢复正常'),
  ),
  EyeproMode: call => {
    IpcLog.info(call.args[0] === 1 ? '课前窗口开启护眼模式' : '课前窗口关闭护眼模式');
    return createTintMethod(1)(call);
  },

  IsNetWorkAlive: call => {
    const state = appState.getState(STATE.APP.IS_ONLINE) ?? 'online';
    call.answer('RetIsNetWorkAlive', { isAlive: state === 'online' });
    home.page?.checkHomePage();
  },
  getOSVersion: call => {
    const version = readSystemVersion();
    if (version) call.answer('RetOSVersion', { name: 'RetOSVersion', ...version });
  },
  GetAppInfo: call => {
    runtimeConfig.na__qel_source__ = runtimeConfig.appId;
    runtimeConfig.allPcPathConfig = { APP_USER_LOCAL_CACHE_PATH };
    call.answer('RetGetAppInfo', runtimeConfig);
  },
  crashReport: ({ event }) =>
    event.reply(encryptInvokeMethod('crashReport'), {
      runtimeConfig,
      allpath: getAllPathConfig(),
      uid: appState.getState(STATE.USER.UID),
      systemTypeName: appState.getState(STATE.APP.QEL_SYS_INFO)?.systemTypeName,
    }),
  pingCheck: async call => call.answer('RetPingCheck', { qelPing: await pingService() }),
  GetAppDataTemDirectory: answerAppDataFolder,

  CacheSharedData: call => {
    let isStored = false;
    try {
      const { data, config } = readRecord(call.args[0]) as { data: unknown; config: { cover?: unknown } };
      shareData(data, config.cover === true);
      isStored = true;
    } finally {
      call.answer('ReCacheSharedData', isStored);
    }
  },

  ScreenShot: async call => {
    const [path, ...corners] = call.args;
    const screenShotPath = normalize(readText(path));
    const data = await saveScreenShot(call.window.page, screenShotPath, corners);
    // Pages read the key in this spelling.
    call.answer('RetScreenShot', { isSreenShotSuccess: 0, data, screenShotPath });
  },
  savePic: async call => {
    const [picture, path] = call.args;
    const errMsg = await savePicture(readText(picture), readText(path)).then(
      () => '',
      (error: Error) => error.message,
    );
    call.answer('RetSavePic', { isSaveSuccess: errMsg === '', errMsg });
  },
  DeletePic: async call => {
    const { result, err } = await fileDelete(readText(call.args[0]));
    if (!result) throw new Error(err);
    call.answer('RetDeletePic', { isDeleteSuccess: true });
  },
  UploadFile: async call => {
    const [path, fileType] = call.args;
    const answer = (await uploadFile(readText(path), fileType)) as { errNo?: unknown } | null;
    call.answer('RetUploadFile', { strResponse: !answer?.errNo });
  },
  StartUpload: async call => {
    const answer = await uploadMarkedPicture(readText(call.args[0]));
    call.answer('RetUpload', {
      name: 'RetUpload',
      strResponse: answer === null ? null : JSON.stringify(answer),
    });
  },

  Explorer: ({ event, args }) => openTarget(event, readText(args[0]), /^https?:\/\//i),
  OpenUrl: async call => {
    const isOpenUrlSuccess = await showTarget(
      call.event,
      readText(call.args[0]),
      /^(https?|vedozeroz):\/\//i,
    ).then(
      () => true,
      () => false,
    );
    call.answer('RetOpenUrl', { isOpenUrlSuccess });
  },
  PCTrySpawn: createProgramMethod('RePCTrySpawn', trySpawn),
  PCTryExec: createProgramMethod('RePCTryExec', tryExec),
  PCTryExecFile: createProgramMethod('RePCTryExecFile', tryExecFile),

  IsGoclassRoom: onlyLogged,
  GetPCPathConfig: onlyLogged,
  GetChildrenPath: onlyLogged,
  FileReader: onlyLogged,
  FileWriter: onlyLogged,
  FileDelete: onlyLogged,
  PathChildren: onlyLogged,
};
