/** What pages without isolation can call: the common methods, and those that answer such pages in their own way. */

import { unlink } from 'node:fs/promises';
import { IpcLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { pathStrFormat } from '../../base/tools/path-format';
import { getAllPathConfig, runtimeConfig } from '../../config';
import { home } from '../../home/home-entry';
import { handleLogin, type SignInArgs } from '../../home/sign-in';
import { reportTrialCall } from '../../update/hot/home-trial';
import { ExitRoomType } from '../../vocabulary';
import type { DacetClientInvokeMethod } from '../../vocabulary/first-generation';
import { leaveClass, quitClient } from './class-and-quit';
import { pingService, readSystemVersion } from './client-facts';
import { answerAppDataFolder, commonMethods, createMaximizeMethod, createTintMethod } from './common-methods';
import { openTarget, showTarget } from './desktop-actions';
import { changeInOrder } from './file-changes';
import { type PageMethod, readRecord, readText } from './page-call';
import { cleanFolderNames, savePicture, saveScreenShot } from './pictures';
import { type ProgramResult, tryExec, tryExecFile, trySpawn } from './programs-for-pages';
import { shareData } from './stored-for-pages';
import { uploadFile, uploadMarkedPicture } from './uploads-for-pages';

type ProgramMethodName = 'PCTrySpawn' | 'PCTryExec' | 'PCTryExecFile';

/** Starts a program. Pages without isolation get the answer true even if it couldn't be started. */
const createProgramMethod =
  (name: ProgramMethodName, run: (program: unknown) => Promise<ProgramResult>): PageMethod =>
  async call => {
    const { status, message } = await run(call.args[0]);
    if (status !== 0) IpcLog.info('v1', `[${name}]报错`, message);
    call.answer(`Re${name}`, true);
  };

export const unisolatedMethods: Partial<Record<DacetClientInvokeMethod, PageMethod>> = {
  ...commonMethods,
  TESTMETHOD: call => {
    reportTrialCall(call.event.page);
    call.answer('TESTMETHOD', call.args);
  },
  Login: ({ event, callerId, args }) => handleLogin(event.page, [callerId, args as SignInArgs[1]], false),
  ExitClassRoom: ({ callerId, args }) => leaveClass(ExitRoomType.fromActionV1, [callerId, args]),
  VideoShowExit: ({ callerId, args }) => leaveClass(ExitRoomType.fromActionV1Playback, [callerId, args]),
  ExitStudentInfo: quitClient,

  Max: createMaximizeMethod((isMaximized, id) =>
    IpcLog.info('v1', isMaximized ? 'Max:窗口最大化' : 'Max:取消窗口最大化', id),
  ),
  EyeproMode: createTintMethod(2),

  IsNetWorkAlive: call => {
    const state = String(appState.getState(STATE.APP.IS_ONLINE));
    const isAlive = state === 'online' || state === 'undefined';
    if (!isAlive && state !== 'offline') return;
    IpcLog.info('v1', isAlive ? '当前你在线' : '完犊子你不在线');
    call.answer('RetIsNetWorkAlive', { isAlive });
    home.page?.checkHomePage();
  },
  getOSVersion: call => {
    const version = readSystemVersion();
    if (!version) IpcLog.info('v1', '版本号检测获取参数失败');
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
  'GetAppDataTemDirectory ': answerAppDataFolder,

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
    const screenShotPath = await cleanFolderNames(readText(path));
    const data = await saveScreenShot(call.window.page, screenShotPath, corners).catch(error => {
      IpcLog.error('v1', 'wrerr', error);
      return null;
    });
    call.answer('RetScreenShot', { isScreenShotSuccess: data === null ? 1 : 0, data, screenShotPath });
  },
  savePic: async call => {
    const [picture, path] = call.args;
    const errMsg = await savePicture(readText(picture), readText(path)).then(
      () => '',
      (error: NodeJS.ErrnoException) => error.code ?? error.message,
    );
    call.answer('RetSavePic', { isSaveSuccess: errMsg === '', errMsg });
  },
  /** Fails for a picture that doesn't exist, and for a folder. */
  DeletePic: async call => {
    const path = pathStrFormat(readText(call.args[0]));
    await changeInOrder(path, () => unlink(path));
    call.answer('RetDeletePic', { isDeleteSuccess: 0 });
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
    const address = readText(call.args[0]);
    await showTarget(call.event, address, /http/).catch(error => IpcLog.error('v1', 'OpenUrl', error));
    // Answer true even after a failure: pages without isolation wait for this answer, and know no other.
    call.answer('RetOpenUrl', { isOpenUrlSuccess: true });
  },
  PCTrySpawn: createProgramMethod('PCTrySpawn', trySpawn),
  PCTryExec: createProgramMethod('PCTryExec', tryExec),
  PCTryExecFile: createProgramMethod('PCTryExecFile', tryExecFile),
};
