/** Events between the pages of a classroom window. */
import { StyleConfKey as HostStyleConfKey } from '../../../src/vocabulary/room-template';
import { enumOf, type ValueOf } from '../../../src/vocabulary/table';

export const RoomViewEvent = enumOf(
  'getCourseContainerSize',
  'listenToStoreChange',
  'listenToEventBusChange',
  'closeVideoMeet',
  'startVideoMeet',
  'destroyAllCommonInteractBv',
  'destroyCocosBv',
  'allBvReady',
  'closeAllUiBv',
  'bvReady',
  'videoMeetStartMe',
  'videoMeetStartOther',
  'closeLecturer',
  'closeEnergyShow',
  'getFeedbackData',
  'returnFeedbackData',
  'closeClassTest',
  'commonUIClose',
  'commonUIGlobalErrorReset',
  'classRoomBeforeDestroy',
  'enterClassRoomBeforeDestroy',
  'classRoomRegisterName',
  'classRoomDestroyed',
  'canGoClassRoom',
  'closeAllSpeak',
  'D3DCreatedGlobalBG',
  'D3DCreatedCoursewareBG',
  'closeStyleVideo',
);
export type RoomViewEvent = ValueOf<typeof RoomViewEvent>;

/**
 * Under which names a change of the store travels. The service's classroom pages know the first one, so it is sent;
 * pages listen to both.
 */
export const STORE_CHANGE_EVENTS = ['listenToVuexChange', RoomViewEvent.listenToStoreChange] as const;

/** The result of a hybrid action: {actionName, data}. */
export const ON_RETURN_DATA = 'OnReturnData';

/** The actions of the store that pages mirror. */
export const RoomSyncMutation = enumOf(
  'setScreenShotData',
  'setScreenShotAnimation',
  'setScreenShotPath',
  'setPowerMode',
  'setIsShowNewSpeakAll',
  'setMicPermission',
  'setIsOpenVideoSpeech',
  'setIsShowTreasureBox',
  'setLinkMeetStuUid',
  'setOpenAudio',
  'setPlayLinkSuccess',
  'setShowVideoMeetSuccessLottie',
  'setInVideoMeet',
  'setEnergyData',
  'setPkPowerStatus',
  'updateStageData',
  'SET_IS_FORBIDDEN_PART',
  'SET_IS_FORBIDDEN_WHOLE',
  'SET_IS_FORBIDDEN_SINGLE',
  'setShowErrorHandle',
  'setMyCamera',
  'setOpenMyCamera',
  'setGlobalPlayerLiveInitStatus',
  'SET_HOT_WORD_CONF',
  'SET_CHAT_BOX_CONF',
  'setChatOpen',
  'setMultipleVideoMeet',
  'setAiTips',
  'setCameraPermission',
  'setMeetingMicPermission',
  'setMeetingMicStatus',
  'SET_IS_FULL_SCREEN',
  'setInStyleVideo',
);
export type RoomSyncMutation = ValueOf<typeof RoomSyncMutation>;

/** The host's lecture methods as pages call them. */
export const LectureMethodName = enumOf(
  'lectureBootstrap',
  'lectureStart',
  'lectureClose',
  'lectureSwitch',
  'lectureRestart',
  'lectureUpdate',
  'lectureRenderUpdate',
);
export const LectureUpdateEvent = {
  INTERCEPT: 'SIGNAL_RESOURCE_INTERCEPT',
  ...enumOf('IDLE_DOWNLOAD_FINISH', 'INIT_CONTAINER_SETUP', 'CONTAINER_TIMEOUT', 'CONTAINER_CRASH'),
} as const;
export const LectureRetryEvent = enumOf('RETRY_TID_RESOURCE_INTERCEPT');

/** The entries of the service's style configuration that classroom pages read: the host's, and some of their own. */
export const StyleConfKey = {
  ...HostStyleConfKey,
  teacherChat: 'show_teacher_chat',
  fullscreenSwitch: 'fullscreen_switch',
  claritySwitchV2: 'clarity_switch_v2',
  containerConf: 'container_conf',
  ...enumOf(
    'live_mark_entry',
    'live_mark_entry_live',
    'live_mark_list',
    'live_mark_list_type',
    'playback_play_invisible',
    'playback_complete_prompt',
    'show_not_watching_toast',
    'chatTop',
    'controlBar_type',
    'timestamp_sync',
    'controlBar_label',
    'controlBar_chatinput',
    'controlBar_hotword',
    'privatechat',
    'show_endpage_conf',
    'init_liveplayer',
    'screenshot',
    'interaction_fully_restored',
    'use_ntp_time',
    'progressbar_hide_on_finish',
  ),
} as const;
export type StyleConfKey = ValueOf<typeof StyleConfKey>;
