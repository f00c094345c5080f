/** Every method of the classroom's host object, with sensible values and what the contract says of the answer. */
import { BridgeBrowserView } from '../../../sdk/page-bridge';
import type { EV2Client } from '../../../src/bridge/page/api';
import type { ViewBounding } from '../../../src/vocabulary/contracts/second-generation';
import { type Expected, some } from './expected';
import { createSoundUrl, createVideoUrl, playAndMeasure } from './media';
import type { ViewTasks } from './room-view';

export interface Call {
  name: string;
  run(): unknown;
  expected: unknown;
}

// biome-ignore lint/suspicious/noExplicitAny: the parameters of any method
type AnyMethod = (...args: any[]) => unknown;
type MethodName<Owner> = {
  [Name in keyof Owner]: Owner[Name] extends AnyMethod ? Name : never;
}[keyof Owner] &
  string;
type MethodOf<Owner, Name extends keyof Owner> = Owner[Name] extends AnyMethod ? Owner[Name] : never;

/** The types of method, arguments and answer all come from the host object. */
const callCreator =
  <Owner extends object>(object: Owner, label: string) =>
  <Name extends MethodName<Owner>>(
    name: Name,
    args: Parameters<MethodOf<Owner, Name>>,
    expected: Expected<Awaited<ReturnType<MethodOf<Owner, Name>>>>,
  ): Call => ({
    name: `${label}.${name}(${args.map(value => JSON.stringify(value) ?? '').join(', ')})`,
    run: () => (object[name] as AnyMethod)(...args),
    expected,
  });

/** The record that answers most requests. */
const successAnswer = <Data>(funcName: string, arg: unknown, data?: Data) => ({
  funcName,
  arg,
  errNo: 0,
  errMsg: 'success',
  ...(data !== undefined && { data }),
});

const noEngineAnswer = (funcName: string) => ({
  funcName,
  errNo: 1,
  errMsg: 'there is no media engine with windows of its own',
});

/** `folder` is one in which the client lets pages work. */
export function createRoomCalls(client: EV2Client, folder: string): Call[] {
  const ids = { bwId: client.__browserWindowId__, bvId: client.__containerId__ };
  const methodCall = callCreator(client.invokeMethod, 'invokeMethod');
  const viewCall = callCreator(client.bvManager, 'bvManager');
  const systemCall = callCreator(client.system, 'system');
  const monitorCall = callCreator(client.monitor, 'monitor');
  const channelSuccess = <Data>(funcName: string, data?: Data) => ({
    type: 'success' as const,
    funcName,
    errNo: 0 as const,
    errMsg: 'success' as const,
    ...(data !== undefined && { data }),
  });

  const saveRequest = { data: 'data:image/png;base64,aGVsbG8=', saveTo: folder, fileName: 'bridge-page' };
  const picturePath = `${folder}${folder.includes('\\') ? '\\' : '/'}bridge-page.jpeg`;
  const unpackedFolder = `${folder}/bridge-page`;
  const storageRequest = { type: 'write', name: 'bridgePage', data: { a: 1 } } as const;
  const bounding = { x: 40, y: 90, width: 300, height: 200 };
  const viewUrl = `${location.origin}/bridge-page/room-view`;

  return [
    // window
    methodCall('max', [], successAnswer('EV2Max', ids, { isFullScreen: true })),
    methodCall('isMax', [], { ...successAnswer('EV2IsMax', ids), isMax: false }),
    methodCall('max', [], successAnswer('EV2Max', ids, { isFullScreen: false })),
    methodCall('getContentSize', [], successAnswer('EV2GetContentSize', ids, [1070, 680])),
    methodCall('setBrowserViewResetZoom', [], successAnswer('EV2SetBrowserViewResetZoom', ids)),
    methodCall(
      'isSupportEyepro',
      [],
      successAnswer('EV2IsSupportEyepro', ids, { IsSupport: true, EyeState: true }),
    ),
    methodCall('eyeproMode', [{ isOpen: false }], successAnswer('EV2EyeproMode', { ...ids, isOpen: false })),

    // system
    methodCall('isNetWorkAlive', [], successAnswer('EV2IsNetWorkAlive', ids, { isAlive: true })),
    methodCall(
      'isSystemIdle',
      [{ idleThreshold: 30 }],
      successAnswer('EV2IsSystemIdle', { idleThreshold: 30 }, { isIdle: false }),
    ),
    methodCall('getAppInfo', [], successAnswer('GetAppInfo', ids, some.record)),
    methodCall(
      'getOSVersion',
      [],
      successAnswer('EV2GetOSVersion', ids, {
        name: 'RetOSVersion',
        versionCode: some.value,
        versionName: some.value,
      }),
    ),
    methodCall('apmSwitchMatch', [], {
      ...successAnswer('EV2ApmSwitchMatch', ids),
      apmSwitchMatchData: some.value,
    }),
    methodCall('getBaseOrigin', [], some.text),
    methodCall('getPCPathConfig', [], some.record),
    methodCall('getMemoryData', ['uid'], some.value),
    methodCall('setMemoryData', ['courseId', '311'], true),
    methodCall('getMemoryData', ['courseId'], '311'),
    methodCall('markPoint', ['electronAPM', { bridge_page: 1 }], undefined),
    methodCall('logcat', [{ from: 'bridge-page' }], undefined),
    systemCall('getVolume', [], channelSuccess('EV2GetVolume', some.number)),
    systemCall('setVolume', [50], channelSuccess('EV2SetVolume')),
    systemCall('getNetwork', [], channelSuccess('EV2GetNetwork', some.list)),
    systemCall('getAppInfo', [], channelSuccess('EV2GetAppInfo', some.value)),
    systemCall('getCpuUsage', [], channelSuccess('EV2GetCpuUsage', some.number)),
    systemCall('systemLock', [() => {}], undefined),
    monitorCall('nodePlayerError', [{ catch: 1 }], channelSuccess('EV2NodePlayerError')),
    monitorCall('nodePlayerUbs', [{ target: 1 }], channelSuccess('EV2NodePlayerUbs')),
    monitorCall('getSimpleLog', [], channelSuccess('EV2GetSimpleLog', some.list)),
    monitorCall('markPerfLog', ['bridge-page'], channelSuccess('EV2MarkPerfLog', some.text)),

    // data and files
    methodCall(
      'feStorageLocalData',
      [storageRequest],
      successAnswer('EV2FeStorageLocalData', { ...ids, ...storageRequest }),
    ),
    methodCall(
      'feStorageLocalData',
      [{ ...storageRequest, type: 'read' }],
      successAnswer(
        'EV2FeStorageLocalData',
        { ...ids, ...storageRequest, type: 'read' },
        { ...ids, ...storageRequest },
      ),
    ),
    methodCall(
      'feStorageLocalData',
      [{ ...storageRequest, type: 'delete' }],
      successAnswer('EV2FeStorageLocalData', { ...ids, ...storageRequest, type: 'delete' }),
    ),
    methodCall('getScreenShotPath', [], some.text),
    methodCall(
      'saveImg',
      [saveRequest],
      successAnswer('EV2SaveImg', saveRequest, { filePath: picturePath, base64: saveRequest.data }),
    ),
    methodCall('fileReader', [picturePath], { content: 'hello' }),
    methodCall('readFileAsBase64', [picturePath], 'aGVsbG8='),
    methodCall('uploadFile', [{ filePath: picturePath, fileType: 'picture' }], {
      ...successAnswer('EV2UploadFile', { ...ids, filePath: picturePath, fileType: 'picture' }),
      // The stand-in answers with the fields that it got.
      data: {
        errNo: 0,
        errMsg: 'success',
        data: { fileType: 'picture', fileToken: some.text, filename: 'file', file: some.text },
      },
    }),
    methodCall(
      'deletePic',
      [{ path: picturePath }],
      successAnswer('EV2DeletePic', { ...ids, path: picturePath }),
    ),
    methodCall('getChildrenPath', [folder], some.list),
    methodCall('AssetsCheck', [{ path: folder }], true),
    methodCall(
      'downloadFile',
      [
        {
          url: `${location.origin}/bridge-page/package.zip`,
          tempDirectory: folder,
          filename: 'bridge-page',
          directory: unpackedFolder,
        },
      ],
      unpackedFolder,
    ),
    {
      name: 'invokeMethod.generalGetFile',
      run: () =>
        new Promise(resolve => client.invokeMethod.generalGetFile({ path: unpackedFolder }, resolve)),
      expected: {
        errNo: 0,
        errMsg: '',
        event: 'finish',
        file: [{ file: '{"page":1}', url: unpackedFolder, fileKey: 'config.json' }],
      },
    },
    methodCall('screenShot', [{ containerType: 'browserWindow', saveTo: folder, useSetting: false }], {
      filePath: some.text,
      bufferData: some.bytes,
      isScreenShotSuccess: 0,
      base64: some.text,
    }),
    {
      name: 'invokeMethod.videoSaveFromRoom',
      run: async () =>
        client.invokeMethod.videoSaveFromRoom({
          file: await createVideoUrl(),
          credentials: await fetchCredentials(),
          bucket: 'stand-in',
          appId: 'logs',
          regionName: 'here',
          filename: 'room/bridge-page.webm',
        }),
      expected: {
        funcName: 'videoSaveFromRoom',
        errNo: 0,
        errMsg: 'success',
        data: { filename: 'room/bridge-page.mp4' },
      },
    },
    methodCall('httpRequst', [{ url: '/bridge-page/echo', params: { a: 1 } }], {
      errorTips: '',
      errNo: 0,
      data: { errNo: 0, errMsg: 'success', data: { a: '1' } },
    }),
    methodCall('core_httpRequest', [{ url: '/bridge-page/echo', type: 'post', params: { a: 1 } }], {
      errorTips: '',
      errCode: 0,
      data: { errNo: 0, errMsg: 'success', data: { a: '1' } },
    }),

    // programs
    methodCall('trySpawn', [{ cmd: 'whoami' }], true),
    methodCall('tryExec', ['whoami'], true),
    methodCall('tryExecFile', ['whoami'], true),

    // small operations by name
    methodCall('executeMethod', ['getDiskSize', {}], some.number),
    methodCall('executeMethod', ['clearLectureCache', {}], some.number),
    methodCall('executeMethod', ['getMatchHost', { url: '/nowhere' }], {}),
    methodCall('executeMethod', ['getThemeConfig', {}], null),
    methodCall('executeMethod', ['no such method'], null),

    // the way into class
    methodCall('registerEnterRoomFlowConfig', [['init']], true),
    methodCall('registerEnterRoomPageConfig', [{ init: location.href }], true),
    methodCall('jumpUrl', [''], false),
    methodCall('PCStageSwitch', ['INIT'], true),
    methodCall('lectureSwitch', [{}], undefined),
    methodCall('lectureRestart', [{}], undefined),
    methodCall('getFeedbackData', [{ name: 'none', type: 11, id: 1 }], ''),
    methodCall('hookFinished', [{ hookName: 'LOAD' }], undefined),
    methodCall('recoverFinished', [], undefined),
    methodCall('registerContainerConfig', [{}], undefined),
    methodCall('lectureRenderUpdate', [{}], undefined),
    methodCall('lectureUpdate', [() => {}], undefined),
    methodCall('watchSignalContainerChange', [() => {}], undefined),
    methodCall('beforeBwClose', [() => {}], undefined),
    methodCall('notice', [() => {}], undefined),
    methodCall('EV2ReadyPage', [{}, () => {}], undefined),
    methodCall('realTimeClient', ['stop'], undefined),
    methodCall('createCourseBV', [{ a: 1 }], successAnswer('EV2CreateCourseBV', { a: 1 })),

    // video drawn by an engine in windows of its own
    methodCall('getNativeWindowHandleID', [], {
      funcName: 'Ev2GetNativeWindowHandleID',
      errNo: 0,
      errMsg: 'success',
      data: some.number,
    }),
    methodCall('setRenderD3DException', [], {
      funcName: 'Ev2SetRenderD3DException',
      errNo: 0,
      errMsg: 'success',
      data: true,
    }),
    methodCall('createD3DChildWindow', [{}], noEngineAnswer('Ev2CreateD3DChildWindow')),
    methodCall('changeD3DChildWindow', [{}], noEngineAnswer('Ev2ChangeD3DChildWindow')),
    methodCall('changeD3DChildWindowVisible', [{}], noEngineAnswer('Ev2ChangeD3DChildWindowVisible')),
    methodCall('destoryD3DChildWindow', [{}], noEngineAnswer('Ev2DestoryD3DChildWindow')),

    // sound
    ...createSoundCalls(client),

    // views
    viewCall('createBrowserView', [{ name: 'room', url: viewUrl, bounding }], {
      ...successAnswer('EV2CreateBrowserView', {
        ...ids,
        zIndex: 4999,
        name: 'room',
        url: viewUrl,
        bounding,
      }),
      data: {
        bvId: some.number,
        id: some.number,
        name: 'room',
        url: some.text,
        bounding,
        zIndex: 4999,
        parentId: some.number,
      },
    }),
    viewCall('createBrowserView', [{ name: 'room', url: viewUrl }], {
      funcName: 'EV2CreateBrowserView',
      arg: some.record,
      errNo: 1,
      errMsg: 'bv name 重复！',
    }),
    viewCall('createBrowserView', [{ name: 'child', url: viewUrl, parentBVName: 'room', bounding }], {
      ...successAnswer('EV2CreateBrowserView', some.record, some.record),
    }),
    {
      name: 'both views are there',
      run: () => Promise.all(['room', 'child'].map(name => waitUntilLoaded(client, name))),
      expected: ['room', 'child'],
    },
    viewCall('hasBrowserView', [{ name: 'room' }], true),
    viewCall('hasBrowserView', [{ name: 'nobody' }], false),
    viewCall('judgeTopBrowserView', ['room', 'child', 'nobody'], {
      ...successAnswer('EV2JudgeTopBrowserView', ['nobody', 'child', 'room']),
      topName: 'child',
    }),
    viewCall(
      'setTopBrowserView',
      ['room'],
      successAnswer('EV2SetTopBrowserView', { ...ids, options: 'room' }),
    ),
    viewCall('getTopBrowserView', [], {
      ...successAnswer('EV2GetTopBrowserView', undefined),
      data: some.record,
    }),
    viewCall(
      'setBottomBrowserView',
      [{ name: 'room' }],
      successAnswer('EV2SetBottomBrowserView', { ...ids, options: { name: 'room' } }),
    ),
    viewCall('getBottomBrowserView', [], {
      ...successAnswer('EV2GetBottomBrowserView', undefined),
      data: { ...expectedViewInfo('room', bounding), type: 'OTHER' },
    }),
    viewCall('setTopBrowserView', ['nobody'], {
      funcName: 'EV2SetTopBrowserView',
      arg: { ...ids, options: 'nobody' },
      errNo: 1,
      errMsg: 'false',
    }),
    viewCall('getBrowserViews', [], {
      ...successAnswer('EV2GetBrowserViewIdNameMap', undefined),
      data: some.map,
    }),
    viewCall('getBrowserViewIdNameMap', [], {
      ...successAnswer('EV2GetBrowserViewIdNameMap', undefined),
      data: some.map,
    }),
    viewCall('getBrowserViewInfo', [{ name: 'room' }], {
      ...successAnswer('EV2GetBrowserViewInfo', { name: 'room' }),
      data: { ...expectedViewInfo('room', bounding), type: 'room' },
    }),
    viewCall(
      'setMiniSizeBrowserView',
      [{ name: 'child' }],
      successAnswer('EV2UpdateBrowserView', some.record, {
        bvId: some.number,
        name: 'child',
      }),
    ),
    viewCall('getBounding', [{ name: 'child' }], { x: 0, y: 0, width: 0, height: 0 }),
    viewCall(
      'setDefaultSizeBrowserView',
      [{ name: 'child', bounding }],
      successAnswer(
        'EV2UpdateBrowserView',
        { ...ids, name: 'child', bounding },
        {
          bvId: some.number,
          name: 'child',
        },
      ),
    ),
    viewCall('getBounding', [{ name: 'child' }], bounding),
    viewCall(
      'updateBrowserView',
      [{ name: 'nobody' }],
      successAnswer('EV2UpdateBrowserView', { ...ids, name: 'nobody' }, {}),
    ),
    viewCall(
      'hideBrowserView',
      [{ name: 'child' }],
      successAnswer('EV2HideBrowserView', { ...ids, name: 'child' }),
    ),
    viewCall(
      'showBrowserView',
      [{ name: 'child' }],
      successAnswer('EV2ShowBrowserView', { ...ids, name: 'child' }),
    ),
    viewCall(
      'setBrowserViewStatus',
      [{ name: 'child', status: 'show' }],
      successAnswer('EV2SetBrowserViewStatus', { ...ids, name: 'child', status: 'show' }),
    ),
    viewCall('insertCssToBrowserView', [{ name: 'child', cssCode: 'p { color: red }' }], {
      ...successAnswer('EV2InsertCssToBrowserView', { name: 'child', cssCode: 'p { color: red }' }),
      insertedKey: some.text,
    }),
    viewCall('removeBrowserViewInsertedCss', [{ name: 'nobody', key: '1' }], {
      funcName: 'EV2RemoveBrowserViewInsertedCss',
      arg: { name: 'nobody', key: '1' },
      errNo: 2,
      errMsg: 'fail',
    }),
    viewCall(
      'executeJavaScript',
      [{ name: 'child', code: '1 + 1' }],
      successAnswer('EV2ExecuteJavaScript', { name: 'child', code: '1 + 1' }),
    ),
    methodCall('setBvFocus', [{ name: 'child' }], true),

    // from page to page
    askView(client, 'room', 'double', 21, 42),
    askView(client, 'child', 'callPlugin', { a: 1 }, { a: 1, containerId: some.number }),
    askView(client, 'child', 'writeLog', { from: 'child' }, undefined),
    askView(client, 'room', 'waitForLog', undefined, { from: 'child' }),
    viewCall(
      'callbackNative',
      ['room', { action_type: 1 }],
      successAnswer('EV2CallbackNative', { ...ids, name: 'room', data: { action_type: 1 } }),
    ),
    askView(client, 'room', 'getNotice', undefined, { action_type: 1 }),

    // what only views have
    askView(client, 'room', 'checkDevices', undefined, [true, true, true]),
    askView(client, 'room', 'play', undefined, ['onPrepared', 'onFirstVideo', 'onCompleted']),
    askView(client, 'room', 'goLive', undefined, { isOne: true, answer: 0 }),
    askView(client, 'room', 'getModelPaths', undefined, [{ modifyTime: some.number, path: some.text }]),

    // dialogs and toasts
    {
      name: 'clientUI.toast',
      run: () => client.clientUI.toast('你好').close(),
      expected: undefined,
    },

    {
      name: 'BridgeBrowserView: made, moved, dressed, covered, ended',
      run: () => useView(viewUrl, bounding),
      expected: ['Loaded', { ...bounding, x: 60 }, 0, 0, 0, 0, 0, 'Destroy'],
    },
    viewCall(
      'destroyBrowserView',
      [{ name: 'child' }],
      successAnswer('EV2DestroyBrowserView', { ...ids, name: 'child' }),
    ),
    viewCall('destroyAllBrowserView', [], successAnswer('EV2DestroyAllBrowserView', ids)),
    {
      name: 'bvManager.getTopBrowserView with a value that nobody asked for',
      run: () => Promise.resolve(() => {}).then(client.bvManager.getTopBrowserView),
      expected: { ...successAnswer('EV2GetTopBrowserView', undefined), data: null },
    },
  ];
}

/** The temporary credentials that the service gives a page for one upload. */
async function fetchCredentials() {
  const query = 'busname=a&rangekey=a&source=a&system=a&timekey=a&sign=a';
  const { data } = await (await fetch(`/tuvolog/record/pass?${query}`)).json();
  const { tmpSecretID: tmpSecretId, tmpSecretKey, sessionToken } = data;
  return { tmpSecretId, tmpSecretKey, sessionToken };
}

const expectedViewInfo = (name: string, bounding: object) => ({
  id: some.number,
  name,
  url: some.text,
  bounding,
  zIndex: 4999,
  parentId: some.number,
});

async function waitUntilLoaded(client: EV2Client, name: string): Promise<string> {
  for (;;) {
    const pendingAnswer = new Promise(resolve => client.invokeEmitOn.emit('ready', {}, resolve, name));
    const reply = await Promise.race([pendingAnswer, new Promise(resolve => setTimeout(resolve, 200))]);
    if (reply) return name;
  }
}

async function useView(url: string, bounding: ViewBounding): Promise<unknown[]> {
  const view = new BridgeBrowserView({ name: 'made', url, bounding });
  while (view.status === 'Init') await new Promise(resolve => setTimeout(resolve, 20));
  const { status } = view;
  await view.updateBounding({ ...bounding, x: 60 });
  // Half a pixel is refused.
  await view.updateBounding({ ...bounding, x: 60.5 });
  const { insertedKey = '' } = await view.inesertCss('p { color: red }');
  const answers = [
    await view.removeInsertedCss(insertedKey),
    await view.setTop(),
    await view.hide(),
    await view.show(),
    await view.destory(),
  ];
  return [status, view.bounding, ...answers.map(({ errNo }) => errNo), view.status];
}

/** Has another view carry out one of the tasks in `room-view.ts`. */
function askView<Name extends keyof ViewTasks>(
  client: EV2Client,
  viewName: string,
  taskName: Name,
  value: Parameters<ViewTasks[Name]>[0],
  expected: unknown,
): Call {
  return {
    name: `invokeEmitOn: ${viewName}.${taskName}`,
    run: () =>
      new Promise(resolve => {
        client.invokeEmitOn.emit(
          'ask',
          { name: taskName, value },
          ({ answer }: { answer: unknown }) => resolve(answer),
          viewName,
        );
      }),
    expected,
  };
}

function createSoundCalls({ invokeMethod }: EV2Client): Call[] {
  const methodCall = callCreator(invokeMethod, 'invokeMethod');
  const srcName = createSoundUrl(0.6);
  const audioAnswer = (name: string, data: object = {}, code = 200) => ({
    code,
    name,
    url: srcName,
    audioId: 'a',
    data,
  });
  type SoundMethod =
    | 'pauseAudio'
    | 'resumeAudio'
    | 'seekAudio'
    | 'speedAudio'
    | 'getAudioStatus'
    | 'getAudioDuration'
    | 'getAudioCurPosition'
    | 'closeAudio';
  const soundCall = (name: SoundMethod, params: object, data?: object): Call => ({
    name: `invokeMethod.${name}`,
    run: () => new Promise(resolve => invokeMethod[name]({ audioId: 'a', srcName, ...params }, resolve)),
    expected: audioAnswer(name, data),
  });
  return [
    {
      name: 'invokeMethod.startAudio',
      run: () =>
        playAndMeasure(
          () => new Promise(resolve => invokeMethod.startAudio({ srcName, audioId: 'a', loop: 1 }, resolve)),
        ),
      expected: { answer: audioAnswer('startAudio'), isHeard: true },
    },
    soundCall('getAudioDuration', {}, { duration: 0 }),
    soundCall('getAudioCurPosition', {}, { total: 0 }),
    soundCall('speedAudio', { speed: 2 }),
    soundCall('seekAudio', { position: 0.1 }),
    soundCall(
      'getAudioStatus',
      {},
      {
        isPlaying: true,
        isPaused: false,
        currentTime: some.number,
        duration: some.number,
        playbackRate: 2,
      },
    ),
    soundCall('pauseAudio', {}),
    soundCall('resumeAudio', {}),
    soundCall('closeAudio', {}),
    {
      name: 'a sound ends, and is started again at once',
      run: () =>
        new Promise(resolve => {
          const codes: number[] = [];
          const play = () =>
            invokeMethod.startAudio({ srcName }, ({ code }) => {
              codes.push(code);
              if (codes.length === 2) play();
              if (codes.length === 4) resolve(codes);
            });
          play();
        }),
      expected: [200, 202, 200, 202],
    },
    methodCall('startAudio', [{ srcName }, () => {}], undefined),
    methodCall('getPlayListInfo', [], { count: 1, items: [srcName] }),
    methodCall('cleanupAll', [], undefined),
    methodCall('getPlayListInfo', [], { count: 0, items: [] }),
  ];
}
