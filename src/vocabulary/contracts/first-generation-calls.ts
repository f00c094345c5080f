/** Examples of all calls of the first host object: what tests run, and what the developers' pages offer. */
import type { FILE_METHOD } from '../files';
import type { DacetClientListenMethod, IsolatedMethod } from '../first-generation';
import type { FileParams } from './first-generation';

export type CallExample = readonly [
  method: IsolatedMethod | 'GetAppDataTemDirectory ',
  args: readonly unknown[],
  /** The event that answers. */
  answer?: DacetClientListenMethod,
];

const PICTURE_URL = 'data:image/png;base64,aGVsbG8=';

/** `folder` must be one in which pages may read and write files. */
export const answeredCalls = (folder: string, isIsolated = true): CallExample[] => [
  // Isolated pages call the first method without the trailing blank, and get no answer to `TESTMETHOD`.
  [isIsolated ? 'GetAppDataTemDirectory' : 'GetAppDataTemDirectory ', [], 'RetGetAppDataTemDirectory'],
  isIsolated ? ['TESTMETHOD', [1, 2]] : ['TESTMETHOD', [1, 2], 'TESTMETHOD'],
  ['IsSupportEyepro', [], 'RetIsSupportEyepro'],
  ['getOSVersion', [], 'RetOSVersion'],
  ['Max', [], 'RetMax'],
  ['Max', [], 'RetMax'],
  ['GetCourseCloudReqCtrl', ['{}'], 'RetCourseCloudReqCtrl'],
  ['IsNetWorkAlive', [], 'RetIsNetWorkAlive'],
  ['FeStorageLocalData', ['{"type":"writefile","name":"bridgePage","data":{"a":1}}'], 'PC_WriteFileCB'],
  ['FeStorageLocalData', ['{"type":"readfile","name":"bridgePage"}'], 'PC_ReadFileCB'],
  ['FeStorageLocalData', ['{"type":"deletefile","name":"bridgePage"}'], 'PC_DeleteFileCB'],
  ['CacheSharedData', [{ data: { a: 1 }, config: { cover: true } }], 'ReCacheSharedData'],
  ['QuerySharedData', [], 'ReQuerySharedData'],
  ['ScreenShot', [`${folder}/page.jpg`, 94, 0, 200, 300], 'RetScreenShot'],
  ['StartUpload', [`${folder}/page.jpg`], 'RetUpload'],
  ['UploadFile', [`${folder}/page.jpg`, 'picture'], 'RetUploadFile'],
  ['uploadPhotoToCDN', [PICTURE_URL], 'RetUploadPhotoToCDN'],
  ['savePic', [PICTURE_URL, `${folder}/saved.png`], 'RetSavePic'],
  ['DeletePic', [`${folder}/saved.png`], 'RetDeletePic'],
  ['startUpdate', [], 'UpdateDir'],
  ['GetTestAudioFile', [], 'RetTestAudioFile'],
  ['GetAppDataTempDirectory', [], 'RetAppDataTempDirectory'],
  [
    'HttpRequest',
    [JSON.stringify({ url: '/bridge-page/echo', params: 'a=1&b=2', additional: 'mine' })],
    'RetHttpRequest',
  ],
  ['GetAppInfo', [], 'RetGetAppInfo'],
  ['isPC', [], 'ReisPC'],
  ['PCTrySpawn', ['whoami'], 'RePCTrySpawn'],
  ['PCTryExec', ['node --version'], 'RePCTryExec'],
  ['PCTryExecFile', ['whoami'], 'RePCTryExecFile'],
  ['ApmSwitchMatch', [], 'ReApmSwitchMatch'],
];

/** Calls that get no answer. None of them closes the page. */
export const silentCalls: readonly CallExample[] = [
  ['EyeproMode', [1, 0, 255, 240, 200]],
  ['EyeproMode', [0]],
  ['onDragAreaMouse', []],
  ['setBrowserWindowResetZoom', []],
  ['SetMinSize', [{ width: 1070, height: 680 }]],
  ['GetCourseInfo', ['{"courseId":1,"lessonId":2}']],
  ['RefreshCloudRules', []],
  ['qelLocalStorage', [[{ key: 'a', val: '1' }]]],
  ['upLoadHealthLog', ['{}']],
  ['upLoadPerformanceLog', ['{}']],
  ['SetTargetOrigin', []],
  ['NeedUpdate', []],
  ['ReloadPage', []],
  ['online', ['online']],
  ['exerciseBookProgramList', [{}]],
  ['exerciseBookSourceList', [{}]],
  ['exerciseBookOpenCocos', [{}]],
  ['exerciseBookChangeTid', [{}]],
  ['exerciseBookRemoveTid', [{}]],
  ['exerciseBookCocosReset', []],
  ['exerciseBookCloseCocos', []],
  ['closeAllExerciseBook', []],
  ['startPreDownload', [[]]],
  ['stopPreDownload', [1]],
];

/** Calls that change what is shown, or take long: developers make them by hand, tests leave them out. */
export const callsByHand: readonly CallExample[] = [
  ['pingCheck', [], 'RetPingCheck'],
  ['Mini', [], 'RetMini'],
  ['Login', ['13800000000', 'u1', ''], 'SystemInfo'],
  ['LogOut', []],
  ['GoClassRoom', ['{"enter":"/room"}']],
  ['ExitClassRoom', []],
  ['VideoShowExit', []],
  ['Explorer', ['https://example.org']],
  ['OpenUrl', ['https://example.org'], 'RetOpenUrl'],
  ['offline', ['offline']],
  ['AppLoadFail', [{}]],
  ['SetMaxSize', ['{"width":1500,"height":1000}']],
  ['ErrorRefresh', []],
  ['ErrorExit', []],
  ['ExitStudentInfo', []],
  ['endUpdate', []],
];

/** File operations in their order: the later ones find what the earlier ones have written. */
export const fileCalls = (folder: string): [FILE_METHOD | 'getPCPathConfig', Partial<FileParams>][] => {
  const path = `${folder}/text.json`;
  return [
    ['getDir', { type: 'documents' }],
    ['createDir', { path: `${folder}/new`, config: {} }],
    // Isolated and other pages both know the method by this name.
    ['getPCPathConfig', {}],
    ['writeFile', { path, content: 'hello world', config: { encoding: 'utf8' } }],
    ['readFile', { path, config: { encoding: 'utf8' } }],
    ['exists', { path, config: {} }],
    ['listDir', { path: folder, config: { fullPath: true } }],
    ['deleteFile', { path, config: {} }],
    ['checkDiskSpace', { path: folder }],
    ['getLectureTotalCache', { uid: 'u1' }],
    ['removeLecture', { uid: 'u1', fileList: [] }],
  ];
};
