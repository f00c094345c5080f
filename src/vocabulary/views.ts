import { enumOf, type ValueOf } from './table';

/** Whether a page is a window's own page or a view over it. */
export const ContainerFlag = { BW: 'browserWindow', BV: 'browserView' } as const;
export type ContainerFlag = ValueOf<typeof ContainerFlag>;

export const BrowserViewStatus = { HIDE: 'hide', SHOW: 'show' } as const;
export type BrowserViewStatus = ValueOf<typeof BrowserViewStatus>;

/** The fixed view names of a classroom window. */
export const BrowserViewNameAlias = {
  ROOM: 'room',
  SHULTCONTAINER: 'shultContainer',
  COURSECONTAINER: 'courseContainer',
  FENMAR: 'vrellContainer',
  NOBOOK: 'nobookContainer',
  GGB: 'ggbContainer',
  BEFORE: 'beforeRoom',
} as const;
export type BrowserViewNameAlias = ValueOf<typeof BrowserViewNameAlias>;

/** How a view that was created elsewhere is made known to a window's view manager. */
export const RegisterOtherBrowserViewType = enumOf('ADD', 'DESTORY');
export type RegisterOtherBrowserViewType = ValueOf<typeof RegisterOtherBrowserViewType>;

/** The name under which the classroom window itself is reported. */
export const MainWindowOptions = { NAME: 'mainWindow' } as const;

export const BrowserViewType = enumOf('UIBV', 'COMMONACT', 'CONTAINER', 'ROOM', 'OTHER');
export type BrowserViewType = ValueOf<typeof BrowserViewType>;

/** Views stacked over the home window. */
export const BEFORE_BROWSERVIEW_TYPE = enumOf('MAIN_WINDOW', 'COMMON_BV', 'CODE_BV');
export type BEFORE_BROWSERVIEW_TYPE = ValueOf<typeof BEFORE_BROWSERVIEW_TYPE>;

/** Kinds of dialogs; the first is an alert. */
export const MODAL_TYPE = { liveVUVShowCommonAlertView: 0, default: 1, ImgDialog: 2 } as const;

/** Events between the home window, the views over it and the main process. */
export const BEFORE_EVENT_NAME = enumOf(
  'BEFORE_BV_OPEN',
  'LOAD_URL_BY_COMMON_BV',
  'BEFORE_CURRENT_BV_CLOSE',
  'SET_BEFORE_CURRENT_BV_CLOSE_CALLBACK',
  'TRIGGER_CURRENT_BV_CLOSE',
  'CLOSE_CURRENT_BV',
  'AFTER_BV_ACTIVATED',
  'BV_LOGGER_VITALS',
  'RELOAD_CURRENT_BV',
  'CLOSE_LOADING_BV',
  'CLOSE_BV',
  'CLOSE_BV_BYID',
  'GET_USER_INFO',
  'RE_LOGIN',
  'PASS_MESSAGE',
  'TRANSFER_ACTION',
  'GET_BV_INFO',
  'GET_ALL_BV_INFO',
  'SET_FRONT_BV',
  'SET_BACKEND_BV',
  'EXIT_ALL_BIZ',
  'SET_BV_FOCUS',
);
export type BEFORE_EVENT_NAME = ValueOf<typeof BEFORE_EVENT_NAME>;

/** Progress codes of a view over the home window, as reports carry them. There is no 0. */
export const IStatus = {
  BV_START: -5,
  BV_OPEN: -4,
  BV_START_LOADING: -3,
  BV_START_NAVIGATION: -2,
  BV_DID_NAVIGATE: -1,
  START_AJAX: 1,
  START_ZIP: 2,
  SUCCESS_ZIP: 3,
  BV_SHOW_RETRY: 4,
  BV_HANDLE_RETRY: 5,
  BV_TIMEOUT: 6,
  BV_RESPONSIVE: 7,
  BV_UNRESPONSIVE: 8,
  BV_RENDER_PROCESS_GONE: 9,
  BV_CLOSE: 10,
  BV_START_ERROR: 11,
  BV_FINISH_LOAD: 12,
  BV_FAIL_LOAD: 13,
} as const;
export type IStatus = ValueOf<typeof IStatus>;

/** Layout regions of a classroom page. */
export const ViewId = {
  room: 10001,
  course: 10002,
  side: 10003,
  myAvatar: 10004,
  team: 10005,
  teacherAvatar: 10007,
  assistTeacherChat: 10008,
  center: 10009,
  header: 10010,
  main: 10011,
  student: 11000,
} as const;
export type ViewId = ValueOf<typeof ViewId>;
