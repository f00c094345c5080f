/** What the pages of a classroom know of the lesson's state, and the actions that change it. */
import { ISignalResourceInterceptStatus } from '../../../src/vocabulary/courseware';
import type { StoreModule } from '../../kit/page-store';

/** State that is replaced by one action each: the action's name, and the initial value. */
const REPLACED_STATE = {
  scoreStatus: ['setScoreStatus', 1],
  labelId: ['setLabelId', 0],
  teacherFullscreen: ['setTeacherFullscreen', false],
  showErrorHandle: ['setShowErrorHandle', false],
  showClassTestBtn: ['setClassTestButton', false],
  classTestData: ['setClassTestData', {}],
  isPlayLinkSuccess: ['setPlayLinkSuccess', false],
  isShowVideoMeetSuccessLottie: ['setShowVideoMeetSuccessLottie', false],
  isInVideoMeet: ['setInVideoMeet', false],
  isShowNewSpeakAll: ['setIsShowNewSpeakAll', false],
  isGroupReady: ['setGroupReady', false],
  linkMeetStuUid: ['setLinkMeetStuUid', 0],
  isShowGuide: ['setShowGuide', false],
  showRecommendBtn: ['setRecommendBtn', false],
  isOpenMyCamera: ['setOpenMyCamera', false],
  myCamera: ['setMyCamera', 1],
  isShowOverShade: ['setShowOverShade', false],
  showRightEnergyPk: ['setShowRightEnergyPk', false],
  showTopEnergyPk: ['setShowTopEnergyPk', false],
  showScreenShotAnimation: ['setScreenShotAnimation', false],
  screenShotData: ['setScreenShotData', ''],
  isGroupReadyExit: ['setGroupReadyExit', true],
  pkPowerStatus: ['setPkPowerStatus', 2],
  openAudio: ['setOpenAudio', false],
  isShowTreasureBox: ['setIsShowTreasureBox', false],
  showName: ['setShowName', 'Tiru'],
  screenShotPath: ['setScreenShotPath', ''],
  globalPlayerLiveInitStatus: ['setGlobalPlayerLiveInitStatus', false],
  lectureStatus: ['setLectureStatus', false],
  showSignAddition: ['setShowSignAddition', {}],
  showSignList: ['setShowSignList', false],
  videoSignListData: [
    'setVideoSignListData',
    {
      pictures: { height: 0, pid: '', url: '', width: 0 },
      signtime: 0,
      signtype: 0,
      title: '很重要',
      titletype: 1,
    },
  ],
  videoSignTime: ['setVideoSignTime', 0],
  isVideoSignTime: ['setIsVideoSignTime', 0],
  loadingArea: [
    'setLoadingArea',
    { errMsg: '', errType: 0, tid: 0, status: ISignalResourceInterceptStatus.PASS },
  ],
  containerStatus: ['setContainerStatus', 0],
  isChatOpen: ['setChatOpen', false],
  userOut: ['setUserOut', false],
  isOpenQuickReply: ['setIsOpenQuickReply', false],
  isShowBranch: ['setIsShowBranch', { opType: 0, picUrl: '', bgcolor: '' }],
  loadingVideo: ['setLoadingVideo', false],
  videoGuide: ['setVideoGuide', false],
  loadingUI: ['setLoadingUI', { msg: '', show: false }],
  isInMultipleVideoMeet: ['setMultipleVideoMeet', false],
  isShowAllSpeak: ['setShowAllSpeak', false],
  micPermission: ['setMicPermission', true],
  showAiTips: ['setAiTips', { msg: '', show: false, type: 'R' }],
  isOpenVideoSpeech: ['setIsOpenVideoSpeech', false],
  isCameraPermission: ['setCameraPermission', false],
  isMeetingMicPermission: ['setMeetingMicPermission', false],
  isMeetingMicStatus: ['setMeetingMicStatus', -1],
  isInStyleVideo: ['setInStyleVideo', false],
} as const satisfies Record<string, readonly [action: string, initialValue: unknown]>;

type Widened<Value> = Value extends boolean
  ? boolean
  : Value extends number
    ? number
    : Value extends string
      ? string
      : // biome-ignore lint/suspicious/noExplicitAny: the service's pages decide what their records hold
        any;
type ReplacedState = {
  -readonly [Key in keyof typeof REPLACED_STATE]: Widened<(typeof REPLACED_STATE)[Key][1]>;
};

/** A new object each time, so that watchers also notice a payload that is the same as the last one. */
const createMarker = () => ({});

/** What is known of the class when its page loads. */
export interface ClassFacts {
  credit: unknown;
  isPowerMode: boolean;
  isRtmpQuality: string | undefined;
}

function createOtherState({ credit, isPowerMode, isRtmpQuality }: ClassFacts) {
  return {
    credit: (credit === 'undefined' ? 0 : credit || 0) as unknown,
    rtt: credit,
    isPowerMode,
    isRtmpQuality,
    microLevel: 0,
    currentStageData: { changed: createMarker() } as Record<string, unknown>,
    microphoneAndAudioStreamState: { microphone: false as unknown, audioStream: false as unknown },
    mircoListenData: { activeId: 0, trigger: false as unknown },
    addScoreInfo: { trigger: createMarker(), list: [] as unknown },
    answerResultToggle: false,
    answerData: {} as unknown,
    userList: [] as unknown[],
    energyDataToggle: false,
    energyData: {} as unknown,
  };
}
export type RoomState = ReplacedState & ReturnType<typeof createOtherState>;

type Change = (state: RoomState, payload: never) => void;

const createReplaceAction =
  (key: keyof RoomState): Change =>
  (state, value) => {
    state[key] = value;
  };

const otherActions = {
  setCredit: createReplaceAction('credit'),
  setRtt: createReplaceAction('rtt'),
  setPowerMode: createReplaceAction('isPowerMode'),
  setRtmpQuality: createReplaceAction('isRtmpQuality'),
  /** Pages know the action by this name. */
  setMciroLevel(state, level: unknown) {
    state.microLevel = Number(level);
  },
  updateStageData(state, data: object) {
    state.currentStageData = { changed: createMarker(), ...data };
  },
  setMicroAndStreamState(state, isOn: unknown) {
    state.microphoneAndAudioStreamState = { microphone: isOn, audioStream: isOn };
  },
  setMicroListenData(state, trigger: unknown) {
    state.mircoListenData = { trigger, activeId: Date.now() };
  },
  showAddScoreAnim(state, list: unknown) {
    state.addScoreInfo = { trigger: createMarker(), list };
  },
  setAnswerData(state, answer: unknown) {
    console.log('[答题反馈]', state.answerData);
    state.answerData = answer;
    state.answerResultToggle = !state.answerResultToggle;
    console.log('[答题反馈]', answer);
  },
  setEnergyData(state, energy: unknown) {
    state.energyData = energy;
    state.energyDataToggle = !state.energyDataToggle;
  },
} satisfies Readonly<Record<string, Change>>;

export function createRootModule(classFacts: ClassFacts): StoreModule<RoomState> {
  const rows = Object.entries(REPLACED_STATE) as [keyof ReplacedState, readonly [string, unknown]][];
  const replacedState = Object.fromEntries(
    rows.map(([key, [, initialValue]]) => [key, structuredClone(initialValue)]),
  );
  const replacingActions = rows.map(([key, [action]]): [string, Change] => [
    action,
    createReplaceAction(key),
  ]);
  return {
    state: { ...(replacedState as ReplacedState), ...createOtherState(classFacts) },
    actions: { ...Object.fromEntries(replacingActions), ...otherActions },
    mutations: { setMicroLevel: otherActions.setMciroLevel },
  };
}
