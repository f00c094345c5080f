/**
 * Every method of the host object's first generation: [method, arguments, the event that answers].
 * `folder` is one in which the client lets pages work.
 */
export const answeredCalls = (folder, isIsolated) => [
  // Isolated pages know one method by a name without the blank, and get no answer to the other.
  [isIsolated ? 'GetAppDataTemDirectory' : 'GetAppDataTemDirectory ', [], 'RetGetAppDataTemDirectory'],
  isIsolated ? ['TESTMETHOD', ['a', 1]] : ['TESTMETHOD', ['a', 1], 'TESTMETHOD'],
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
  ['ScreenShot', [`${folder}/page.jpg`, 0, 0, 200, 100], 'RetScreenShot'],
  ['StartUpload', [`${folder}/page.jpg`], 'RetUpload'],
  ['UploadFile', [`${folder}/page.jpg`, 'picture'], 'RetUploadFile'],
  ['uploadPhotoToCDN', ['data:image/png;base64,aGVsbG8='], 'RetUploadPhotoToCDN'],
  ['savePic', ['data:image/png;base64,aGVsbG8=', `${folder}/saved.png`], 'RetSavePic'],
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

/** Nothing comes back, and the page stays. */
export const silentCalls = [
  ['EyeproMode', [1, 0, 255, 240, 200]],
  ['EyeproMode', [0]],
  ['onDragAreaMouse', []],
  ['setBrowserWindowResetZoom', []],
  ['SetMinSize', [{ width: 1070, height: 680 }]],
  ['GetCourseInfo', ['{"lessonId":"1","courseId":"2"}']],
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

/** They change what is shown, or take long: by hand only. */
export const callsByHand = [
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
  ['SetMaxSize', [{ width: 1500, height: 1000 }]],
  ['ErrorRefresh', []],
  ['ErrorExit', []],
  ['ExitStudentInfo', []],
  ['endUpdate', []],
];

/** Calls that answer a promise or a function of their own: [what the page shows, the call]. */
export const otherCalls = (client, folder) => {
  const files = client.openContextBridge ? client.FileManager : new client.FileManager();
  const file = (method, options) => [
    `FileManager.${method}`,
    () => new Promise(resolve => files[method](options, resolve)),
  ];
  const v3 = (method, params) => [`V3 ${method}`, () => client.invokeMethodV3(method, params)];
  const path = `${folder}/text.json`;
  return [
    file('getDir', { type: 'documents' }),
    file('createDir', { path: `${folder}/new` }),
    file('getPCPathConfig', {}),
    file('writeFile', { path, content: 'text' }),
    file('readFile', { path }),
    file('exists', { path }),
    file('listDir', { path: folder }),
    file('deleteFile', { path }),
    file('checkDiskSpace', { path: folder }),
    file('getLectureTotalCache', { uid: 'u1' }),
    file('removeLecture', { uid: 'u1', fileList: [] }),
    v3('setLocalData', { key: 'a', value: 1 }),
    v3('getLocalData', { key: 'a' }),
    v3('delLocalData', { key: 'a' }),
    v3('readFile', { filePath: path }),
    v3('exerciseBookProgramList', {}),
    [
      'localData',
      async () => {
        client.localData.set('bridgePage.a', 1);
        const [now, later] = [
          client.localData.get('bridgePage.a'),
          await client.localData.getAsync('bridgePage.a'),
        ];
        client.localData.del('bridgePage');
        return { now, later, after: client.localData.get('bridgePage') };
      },
    ],
  ];
};
