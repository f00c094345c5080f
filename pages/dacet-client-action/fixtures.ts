/** Invented records in the forms that the service sends. */
const DAY_SECONDS = 86_400;
const createSignedUrl = (path: string, validSeconds: number) =>
  `https://lessons.storage.velmora.example/${path}?sign-algorithm=sha1&ak=${'0'.repeat(32)}&sign-time=0;${validSeconds}&signature=${'0'.repeat(40)}`;

export const USER_ID = 2_100_000_001;
export const SIGN_IN_TOKEN = 'test-session_'.padEnd(69, '0');

const DOWNLOAD_ID = '1000000000001';

/** A lesson that a student has chosen to watch without a network. */
export const LESSON_DOWNLOAD = {
  type: 2,
  id: DOWNLOAD_ID,
  rust: null,
  url: createSignedUrl('8101/index.m3u8', DAY_SECONDS),
  extInfo: {
    uid: USER_ID,
    fileSize: 104_857_600,
    files: [],
    channel: 1,
    courseId: 310,
    courseSize: '100M',
    courseName: '数学思维',
    courseStartTime: 1_767_225_600,
    courseStopTime: 1_769_904_000,
    mainTeacherName: '林老师',
    lessonID: 8101,
    lessonId: 8101,
    lessonName: '图形的周长',
    lessonTitle: '图形的周长',
    valueDate: '2026-12-31',
    title: '图形的周长',
    isThree: 1,
    isVuvCourse: 0,
    vuvPlaybackUrl: '',
    VideoSize: 104_857_600,
    liveRoomId: 98_101,
    startTime: 1_767_225_600,
    videoTimeLength: 2700,
    mixRoomPlayBackData: {},
    integrateRoomCheck: 0,
    currentDownloadFile: {},
    bizLine: '',
    uiConfigData: {},
    themeConfigData: {},
  },
};

export const NOTES = { url: createSignedUrl('8101/notes.pdf', 10_800), name: '【课堂笔记】主讲课中笔记.pdf' };

const SOURCE_TYPES = [106, 112, 113, 23, 21, 80, 81, 82, 83, 5, 9, 12, 11];

/** The courseware of the next lesson. */
export const COMING_COURSEWARE = [
  {
    id: 810_101,
    lecture: SOURCE_TYPES.map(sourceType => {
      const digest = sourceType.toString(16).padStart(32, '0');
      const url = `https://courseware.velmora.example/${digest}.zip`;
      return {
        digest,
        url,
        sourceType,
        upgrade: 0,
        h5AppVersion: 0,
        appType: 0,
        cdnUrlList: [{ url }, { url: url.replace('courseware', 'courseware-b') }],
        pkgName: `${digest}.zip`,
        resourceSize: 3694,
      };
    }),
    totalSize: 48_028,
    resourceSplitConfig: false,
  },
];

export const PICTURE_URL =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAABgAAAAYCAIAAABvFaqvAAAAH0lEQVR42mNwP7aIKohh1KBRg0YNGjVo1KBRgwbeIABZgsnuU7apcgAAAABJRU5ErkJggg==';
