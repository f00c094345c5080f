/** Every method of the classroom's host object, with sensible values and what the contract says of the answer. */
import { BridgeBrowserView } from '../../../sdk/page-bridge';
import type { EV2Client } from '../../../src/bridge/page/api';
import type { ViewBounding } from '../../../src/vocabulary/contracts/second-generation';
import type { RoomView } from './as-view';
import { type Expected, some } from './expected';
import { makeSound, playAndMeasure, recordPicture } from './media';

export interface Call {
  name: string;
  run(): unknown;
  expected: unknown;
}

// biome-ignore lint/suspicious/noExplicitAny: the parameters of any method
type AnyMethod = (...args: any[]) => unknown;
type MethodName<Of> = { [Name in keyof Of]: Of[Name] extends AnyMethod ? Name : never }[keyof Of] & string;
type MethodOf<Of, Name extends keyof Of> = Of[Name] extends AnyMethod ? Of[Name] : never;

/** The types of method, arguments and answer all come from the host object. */
const callsOf =
  <Of extends object>(object: Of, label: string) =>
  <Name extends MethodName<Of>>(
    name: Name,
    args: Parameters<MethodOf<Of, Name>>,
    expected: Expected<Awaited<ReturnType<MethodOf<Of, Name>>>>,
  ): Call => ({
    name: `${label}.${name}(${args.map(value => JSON.stringify(value) ?? '').join(', ')})`,
    run: () => (object[name] as AnyMethod)(...args),
    expected,
  });

/** The record that answers most requests. */
const success = <Data>(funcName: string, arg: unknown, data?: Data) => ({
  funcName,
  arg,
  errNo: 0,
  errMsg: 'success',
  ...(data !== undefined && { data }),
});

const withoutEngine = (funcName: string) => ({
  funcName,
  errNo: 1,
  errMsg: 'there is no media engine with windows of its own',
});

/** `folder` is one in which the client lets pages work. */
export function roomCalls(client: EV2Client, folder: string): Call[] {
  const ids = { bwId: client.__browserWindowId__, bvId: client.__containerId__ };
  const method = callsOf(client.invokeMethod, 'invokeMethod');
  const view = callsOf(client.bvManager, 'bvManager');
  const system = callsOf(client.system, 'system');
  const monitor = callsOf(client.monitor, 'monitor');
  const channelSuccess = <Data>(funcName: string, data?: Data) => ({
    type: 'success' as const,
    funcName,
    errNo: 0 as const,
    errMsg: 'success' as const,
    ...(data !== undefined && { data }),
  });

  const picture = { data: 'data:image/png;base64,aGVsbG8=', saveTo: folder, fileName: 'bridge-page' };
  const file = `${folder}${folder.includes('\\') ? '\\' : '/'}bridge-page.jpeg`;
  const unpacked = `${folder}/bridge-page`;
  const note = { type: 'write', name: 'bridgePage', data: { a: 1 } } as const;
  const place = { x: 40, y: 90, width: 300, height: 200 };
  const address = `${location.origin}/bridge-page/room-view`;

  return [
    // window
    method('max', [], success('EV2Max', ids, { isFullScreen: true })),
    method('isMax', [], { ...success('EV2IsMax', ids), isMax: false }),
    method('max', [], success('EV2Max', ids, { isFullScreen: false })),
    method('getContentSize', [], success('EV2GetContentSize', ids, [some.number, some.number])),
    method('setBrowserViewResetZoom', [], success('EV2SetBrowserViewResetZoom', ids)),
    method('isSupportEyepro', [], success('EV2IsSupportEyepro', ids, { IsSupport: true, EyeState: true })),
    method('eyeproMode', [{ isOpen: false }], success('EV2EyeproMode', { ...ids, isOpen: false })),

    // system
    method('isNetWorkAlive', [], success('EV2IsNetWorkAlive', ids, { isAlive: true })),
    method(
      'isSystemIdle',
      [{ idleThreshold: 30 }],
      success('EV2IsSystemIdle', { idleThreshold: 30 }, { isIdle: false }),
    ),
    method('getAppInfo', [], success('GetAppInfo', ids, some.record)),
    method(
      'getOSVersion',
      [],
      success('EV2GetOSVersion', ids, {
        name: 'RetOSVersion',
        versionCode: some.value,
        versionName: some.value,
      }),
    ),
    method('apmSwitchMatch', [], { ...success('EV2ApmSwitchMatch', ids), apmSwitchMatchData: some.value }),
    method('getBaseOrigin', [], some.text),
    method('getPCPathConfig', [], some.record),
    method('getMemoryData', ['uid'], some.value),
    method('setMemoryData', ['courseId', '311'], true),
    method('getMemoryData', ['courseId'], '311'),
    method('markPoint', ['electronAPM', { bridge_page: 1 }], undefined),
    method('logcat', [{ from: 'bridge-page' }], undefined),
    system('getVolume', [], channelSuccess('EV2GetVolume', some.number)),
    system('setVolume', [50], channelSuccess('EV2SetVolume')),
    system('getNetwork', [], channelSuccess('EV2GetNetwork', some.list)),
    system('getAppInfo', [], channelSuccess('EV2GetAppInfo', some.value)),
    system('getCpuUsage', [], channelSuccess('EV2GetCpuUsage', some.number)),
    system('systemLock', [() => {}], undefined),
    monitor('nodePlayerError', [{ catch: 1 }], channelSuccess('EV2NodePlayerError')),
    monitor('nodePlayerUbs', [{ target: 1 }], channelSuccess('EV2NodePlayerUbs')),
    monitor('getSimpleLog', [], channelSuccess('EV2GetSimpleLog', some.list)),
    monitor('markPerfLog', ['bridge-page'], channelSuccess('EV2MarkPerfLog', some.text)),

    // data and files
    method('feStorageLocalData', [note], success('EV2FeStorageLocalData', { ...ids, ...note })),
    method(
      'feStorageLocalData',
      [{ ...note, type: 'read' }],
      success('EV2FeStorageLocalData', { ...ids, ...note, type: 'read' }, { ...ids, ...note }),
    ),
    method(
      'feStorageLocalData',
      [{ ...note, type: 'delete' }],
      success('EV2FeStorageLocalData', { ...ids, ...note, type: 'delete' }),
    ),
    method('getScreenShotPath', [], some.text),
    method('saveImg', [picture], success('EV2SaveImg', picture, { filePath: file, base64: picture.data })),
    method('fileReader', [file], { content: 'hello' }),
    method('readFileAsBase64', [file], 'aGVsbG8='),
    method('uploadFile', [{ filePath: file, fileType: 'picture' }], {
      ...success('EV2UploadFile', { ...ids, filePath: file, fileType: 'picture' }),
      // The stand-in answers with the fields that it got.
      data: {
        errNo: 0,
        errMsg: 'success',
        data: { fileType: 'picture', fileToken: some.text, filename: 'file', file: some.text },
      },
    }),
    method('deletePic', [{ path: file }], success('EV2DeletePic', { ...ids, path: file })),
    method('getChildrenPath', [folder], some.list),
    method('AssetsCheck', [{ path: folder }], true),
    method(
      'downloadFile',
      [
        {
          url: `${location.origin}/bridge-page/package.zip`,
          tempDirectory: folder,
          filename: 'bridge-page',
          directory: unpacked,
        },
      ],
      unpacked,
    ),
    {
      name: 'invokeMethod.generalGetFile',
      run: () => new Promise(resolve => client.invokeMethod.generalGetFile({ path: unpacked }, resolve)),
      expected: {
        errNo: 0,
        errMsg: '',
        event: 'finish',
        file: [{ file: '{"page":1}', url: unpacked, fileKey: 'config.json' }],
      },
    },
    method('screenShot', [{ containerType: 'browserWindow', saveTo: folder, useSetting: false }], {
      filePath: some.text,
      bufferData: some.bytes,
      isScreenShotSuccess: 0,
      base64: some.text,
    }),
    {
      name: 'invokeMethod.videoSaveFromRoom',
      run: async () =>
        client.invokeMethod.videoSaveFromRoom({
          file: await recordPicture(),
          credentials: await storagePass(),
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
    method('httpRequst', [{ url: '/bridge-page/echo', params: { a: 1 } }], {
      errorTips: '',
      errNo: 0,
      data: { errNo: 0, errMsg: 'success', data: { a: '1' } },
    }),
    method('core_httpRequest', [{ url: '/bridge-page/echo', type: 'post', params: { a: 1 } }], {
      errorTips: '',
      errCode: 0,
      data: { errNo: 0, errMsg: 'success', data: { a: '1' } },
    }),

    // programs
    method('trySpawn', [{ cmd: 'whoami' }], true),
    method('tryExec', ['whoami'], true),
    method('tryExecFile', ['whoami'], true),

    // small operations by name
    method('executeMethod', ['getDiskSize', {}], some.number),
    method('executeMethod', ['clearLectureCache', {}], some.number),
    method('executeMethod', ['getMatchHost', { url: '/nowhere' }], {}),
    method('executeMethod', ['getThemeConfig', {}], null),
    method('executeMethod', ['no such method'], null),

    // the way into class
    method('registerEnterRoomFlowConfig', [['init']], true),
    method('registerEnterRoomPageConfig', [{ init: location.href }], true),
    method('jumpUrl', [''], false),
    method('PCStageSwitch', ['INIT'], true),
    method('lectureSwitch', [{}], undefined),
    method('lectureRestart', [{}], undefined),
    method('getFeedbackData', [{ name: 'none', type: 11, id: 1 }], ''),
    method('hookFinished', [{ hookName: 'LOAD' }], undefined),
    method('recoverFinished', [], undefined),
    method('registerContainerConfig', [{}], undefined),
    method('lectureRenderUpdate', [{}], undefined),
    method('lectureUpdate', [() => {}], undefined),
    method('watchSignalContainerChange', [() => {}], undefined),
    method('beforeBwClose', [() => {}], undefined),
    method('notice', [() => {}], undefined),
    method('EV2ReadyPage', [{}, () => {}], undefined),
    method('realTimeClient', ['stop'], undefined),
    method('createCourseBV', [{ a: 1 }], success('EV2CreateCourseBV', { a: 1 })),

    // video drawn by an engine in windows of its own
    method('getNativeWindowHandleID', [], {
      funcName: 'Ev2GetNativeWindowHandleID',
      errNo: 0,
      errMsg: 'success',
      data: some.number,
    }),
    method('setRenderD3DException', [], {
      funcName: 'Ev2SetRenderD3DException',
      errNo: 0,
      errMsg: 'success',
      data: true,
    }),
    method('createD3DChildWindow', [{}], withoutEngine('Ev2CreateD3DChildWindow')),
    method('changeD3DChildWindow', [{}], withoutEngine('Ev2ChangeD3DChildWindow')),
    method('changeD3DChildWindowVisible', [{}], withoutEngine('Ev2ChangeD3DChildWindowVisible')),
    method('destoryD3DChildWindow', [{}], withoutEngine('Ev2DestoryD3DChildWindow')),

    // sound
    ...soundCalls(client),

    // views
    view('createBrowserView', [{ name: 'room', url: address, bounding: place }], {
      ...success('EV2CreateBrowserView', {
        ...ids,
        zIndex: 4999,
        name: 'room',
        url: address,
        bounding: place,
      }),
      data: {
        bvId: some.number,
        id: some.number,
        name: 'room',
        url: some.text,
        bounding: place,
        zIndex: 4999,
        parentId: some.number,
      },
    }),
    view('createBrowserView', [{ name: 'room', url: address }], {
      funcName: 'EV2CreateBrowserView',
      arg: some.record,
      errNo: 1,
      errMsg: 'bv name 重复！',
    }),
    view('createBrowserView', [{ name: 'child', url: address, parentBVName: 'room', bounding: place }], {
      ...success('EV2CreateBrowserView', some.record, some.record),
    }),
    {
      name: 'both views are there',
      run: () => Promise.all(['room', 'child'].map(name => whenLoaded(client, name))),
      expected: ['room', 'child'],
    },
    view('hasBrowserView', [{ name: 'room' }], true),
    view('hasBrowserView', [{ name: 'nobody' }], false),
    view('judgeTopBrowserView', ['room', 'child', 'nobody'], {
      ...success('EV2JudgeTopBrowserView', ['nobody', 'child', 'room']),
      topName: 'child',
    }),
    view('setTopBrowserView', ['room'], success('EV2SetTopBrowserView', { ...ids, options: 'room' })),
    view('getTopBrowserView', [], { ...success('EV2GetTopBrowserView', undefined), data: some.record }),
    view(
      'setBottomBrowserView',
      [{ name: 'room' }],
      success('EV2SetBottomBrowserView', { ...ids, options: { name: 'room' } }),
    ),
    view('getBottomBrowserView', [], {
      ...success('EV2GetBottomBrowserView', undefined),
      data: { ...viewInfo('room', place), type: 'OTHER' },
    }),
    view('setTopBrowserView', ['nobody'], {
      funcName: 'EV2SetTopBrowserView',
      arg: { ...ids, options: 'nobody' },
      errNo: 1,
      errMsg: 'false',
    }),
    view('getBrowserViews', [], {
      ...success('EV2GetBrowserViewIdNameMap', undefined),
      data: some.map,
    }),
    view('getBrowserViewIdNameMap', [], {
      ...success('EV2GetBrowserViewIdNameMap', undefined),
      data: some.map,
    }),
    view('getBrowserViewInfo', [{ name: 'room' }], {
      ...success('EV2GetBrowserViewInfo', { name: 'room' }),
      data: { ...viewInfo('room', place), type: 'room' },
    }),
    view(
      'setMiniSizeBrowserView',
      [{ name: 'child' }],
      success('EV2UpdateBrowserView', some.record, {
        bvId: some.number,
        name: 'child',
      }),
    ),
    view('getBounding', [{ name: 'child' }], { x: 0, y: 0, width: 0, height: 0 }),
    view(
      'setDefaultSizeBrowserView',
      [{ name: 'child', bounding: place }],
      success(
        'EV2UpdateBrowserView',
        { ...ids, name: 'child', bounding: place },
        {
          bvId: some.number,
          name: 'child',
        },
      ),
    ),
    view('getBounding', [{ name: 'child' }], place),
    view(
      'updateBrowserView',
      [{ name: 'nobody' }],
      success('EV2UpdateBrowserView', { ...ids, name: 'nobody' }, {}),
    ),
    view('hideBrowserView', [{ name: 'child' }], success('EV2HideBrowserView', { ...ids, name: 'child' })),
    view('showBrowserView', [{ name: 'child' }], success('EV2ShowBrowserView', { ...ids, name: 'child' })),
    view(
      'setBrowserViewStatus',
      [{ name: 'child', status: 'show' }],
      success('EV2SetBrowserViewStatus', { ...ids, name: 'child', status: 'show' }),
    ),
    view('insertCssToBrowserView', [{ name: 'child', cssCode: 'p { color: red }' }], {
      ...success('EV2InsertCssToBrowserView', { name: 'child', cssCode: 'p { color: red }' }),
      insertedKey: some.text,
    }),
    view('removeBrowserViewInsertedCss', [{ name: 'nobody', key: '1' }], {
      funcName: 'EV2RemoveBrowserViewInsertedCss',
      arg: { name: 'nobody', key: '1' },
      errNo: 2,
      errMsg: 'fail',
    }),
    view(
      'executeJavaScript',
      [{ name: 'child', code: '1 + 1' }],
      success('EV2ExecuteJavaScript', { name: 'child', code: '1 + 1' }),
    ),
    method('setBvFocus', [{ name: 'child' }], true),

    // from page to page
    askView(client, 'room', 'double', 21, 42),
    askView(client, 'child', 'plugin', { a: 1 }, { a: 1, containerId: some.number }),
    askView(client, 'child', 'log', { from: 'child' }, undefined),
    askView(client, 'room', 'logged', undefined, { from: 'child' }),
    view(
      'callbackNative',
      ['room', { action_type: 1 }],
      success('EV2CallbackNative', { ...ids, name: 'room', data: { action_type: 1 } }),
    ),
    askView(client, 'room', 'noticed', undefined, { action_type: 1 }),

    // what only views have
    askView(client, 'room', 'devices', undefined, [true, true, true]),
    askView(client, 'room', 'play', undefined, ['onPrepared', 'onFirstVideo', 'onCompleted']),
    askView(client, 'room', 'goLive', undefined, { isOne: true, answer: 0 }),
    askView(client, 'room', 'model', undefined, [{ modifyTime: some.number, path: some.text }]),

    // dialogs and toasts
    {
      name: 'clientUI.toast',
      run: () => client.clientUI.toast('你好').close(),
      expected: undefined,
    },

    {
      name: 'BridgeBrowserView: made, moved, dressed, covered, ended',
      run: () => useView(address, place),
      expected: ['Loaded', { ...place, x: 60 }, 0, 0, 0, 0, 0, 'Destroy'],
    },
    view(
      'destroyBrowserView',
      [{ name: 'child' }],
      success('EV2DestroyBrowserView', { ...ids, name: 'child' }),
    ),
    view('destroyAllBrowserView', [], success('EV2DestroyAllBrowserView', ids)),
    {
      name: 'bvManager.getTopBrowserView with a value that nobody asked for',
      run: () => Promise.resolve(() => {}).then(client.bvManager.getTopBrowserView),
      expected: { ...success('EV2GetTopBrowserView', undefined), data: null },
    },
  ];
}

/** The temporary credentials that the service gives a page for one upload. */
async function storagePass() {
  const query = 'busname=a&rangekey=a&source=a&system=a&timekey=a&sign=a';
  const { data } = await (await fetch(`/tuvolog/record/pass?${query}`)).json();
  const { tmpSecretID: tmpSecretId, tmpSecretKey, sessionToken } = data;
  return { tmpSecretId, tmpSecretKey, sessionToken };
}

const viewInfo = (name: string, bounding: object) => ({
  id: some.number,
  name,
  url: some.text,
  bounding,
  zIndex: 4999,
  parentId: some.number,
});

async function whenLoaded(client: EV2Client, name: string): Promise<string> {
  for (;;) {
    const answer = new Promise(resolve => client.invokeEmitOn.emit('ready', {}, resolve, name));
    const reply = await Promise.race([answer, new Promise(resolve => setTimeout(resolve, 200))]);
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

/** Has another view carry out one of the tasks in `as-view.ts`. */
function askView<Name extends keyof RoomView>(
  client: EV2Client,
  view: string,
  name: Name,
  value: Parameters<RoomView[Name]>[0],
  expected: unknown,
): Call {
  return {
    name: `invokeEmitOn: ${view}.${name}`,
    run: () =>
      new Promise(resolve => {
        client.invokeEmitOn.emit(
          'ask',
          { name, value },
          ({ answer }: { answer: unknown }) => resolve(answer),
          view,
        );
      }),
    expected,
  };
}

function soundCalls({ invokeMethod }: EV2Client): Call[] {
  const method = callsOf(invokeMethod, 'invokeMethod');
  const srcName = makeSound(0.6);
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
  const sound = (name: SoundMethod, params: object, data?: object): Call => ({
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
    sound('getAudioDuration', {}, { duration: 0 }),
    sound('getAudioCurPosition', {}, { total: 0 }),
    sound('speedAudio', { speed: 2 }),
    sound('seekAudio', { position: 0.1 }),
    sound(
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
    sound('pauseAudio', {}),
    sound('resumeAudio', {}),
    sound('closeAudio', {}),
    {
      name: 'a sound ends',
      run: () =>
        new Promise(resolve => {
          const records: number[] = [];
          invokeMethod.startAudio({ srcName }, ({ code }) => {
            records.push(code);
            if (records.length === 2) resolve(records);
          });
        }),
      expected: [200, 202],
    },
    method('startAudio', [{ srcName }, () => {}], undefined),
    method('getPlayListInfo', [], { count: 1, items: [srcName] }),
    method('cleanupAll', [], undefined),
    method('getPlayListInfo', [], { count: 0, items: [] }),
  ];
}
