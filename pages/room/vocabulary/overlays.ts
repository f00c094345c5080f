/** The overlays of a live classroom: their kinds, how long their views live, and their events. */
import { enumOf, type ValueOf } from '../../../src/vocabulary/table';

export const CommonUIType = enumOf(
  'Preload',
  'Dialog',
  'Toast',
  'HelpCenter',
  'ResultFeedback',
  'EnergyShow',
  'ScreenshotAnimation',
  'CameraUpload',
  'Knockblackboard',
  'BigSkill',
  'SinglePraise',
  'EnhancedFeedback',
  'EnhancedPraise',
  'AiTips',
);
export type CommonUIType = ValueOf<typeof CommonUIType>;

/** Events that an overlay page sends to the page that opened it. */
export const CommonUIEvent = enumOf(
  'onConfirmClick',
  'onCloseClick',
  'createCommonUiBv',
  'commonUiBVHotWordShow',
  'commonUiChatBoxShow',
  'commonUiPlayAudio',
);
export type CommonUIEvent = ValueOf<typeof CommonUIEvent>;

/** One lasting view for several kinds, one lasting view for one kind, or a view for each showing. */
export const CommonUIResidency = enumOf('ResidentMultiple', 'ResidentSingle', 'TransientSingle');
export type CommonUIResidency = ValueOf<typeof CommonUIResidency>;

export const COMMON_UI_RESIDENT_MULTIPLE = 'COMMON_UI_RESIDENT_MULTIPLE';
export const COMMON_UI_RESIDENT_SINGLE_ = 'COMMON_UI_RESIDENT_SINGLE_';
/** An overlay page has thrown away all that it showed. */
export const COMMON_UI_KEY_CODE_RESET = 'COMMON_UI_KEY_CODE_RESET';
/** Global function of the overlay page, and the kind of its views. */
export const UI_INJECT = 'UIInject';
export const OVERLAY_VIEW_TYPE = 'UIBV';
/** Under this name the client lists the overlay page that it ships. */
export const COMMON_UI_MIX_ROOM = 'COMMON_UI_MIX_ROOM';

/**
 * Kinds that share one view. There are none at present, so the code for "ResidentMultiple" never runs, neither in
 * `room/overlays` nor in `overlays/live/root.ts`. It runs once a kind is moved here from the lists below.
 */
export const multipleResidentType: readonly CommonUIType[] = [];
export const residentSingleTypes: readonly CommonUIType[] = ['EnergyShow'];
export const transientSingleTypes: readonly CommonUIType[] = [
  'Toast',
  'Dialog',
  'HelpCenter',
  'ScreenshotAnimation',
  'ResultFeedback',
  'CameraUpload',
  'Knockblackboard',
  'BigSkill',
  'SinglePraise',
  'EnhancedFeedback',
  'EnhancedPraise',
  'AiTips',
];
/** There is nothing to press in them: clicks go to the lesson below. */
export const clickThroughTypes: readonly CommonUIType[] = [
  'Toast',
  'ScreenshotAnimation',
  'Knockblackboard',
  'BigSkill',
  'SinglePraise',
  'EnhancedPraise',
  'AiTips',
];
/** The names of the views that stay, by which an overlay page recognises them. */
export const residentSingleNames: readonly string[] = residentSingleTypes.map(
  type => `${COMMON_UI_RESIDENT_SINGLE_}${type}`,
);

export type ResidencyTable = Partial<Record<string, { prop?: CommonUIResidency }>>;

/** The first list that names a kind decides. */
function createResidencyTable(
  lists: readonly [CommonUIResidency, readonly CommonUIType[]][],
): ResidencyTable {
  const table: ResidencyTable = {};
  for (const [prop, types] of lists) {
    for (const type of types) {
      if (table[type]) {
        console.error(`[CommonUITypeOption] ${type} 已存在，只支持设置一个业务类型，需在开发阶段解决`);
      } else table[type] = { prop };
    }
  }
  return table;
}

export const CommonUITypeOption = createResidencyTable([
  ['ResidentMultiple', multipleResidentType],
  ['ResidentSingle', residentSingleTypes],
  ['TransientSingle', transientSingleTypes],
]);

export type OverlayVersions = Partial<Record<string, { versionCode?: number; desc?: string }>>;

/**
 * The versions that the online overlay page offers. The page that ships with the client has the same table in its
 * `config.json`; of the two pages the newer one shows the overlay.
 */
export const CommonUIConfig: OverlayVersions = {
  Knockblackboard: { versionCode: 1, desc: '敲黑板' },
  BigSkill: { versionCode: 1, desc: '放大招' },
  SinglePraise: { versionCode: 1, desc: '老版表扬' },
  EnhancedFeedback: { versionCode: 1, desc: '新答题反馈，动效升级' },
  EnhancedPraise: { versionCode: 1, desc: '新版表扬，动效升级' },
  AiTips: { versionCode: 1, desc: 'AI 提示' },
  HelpCenter: { versionCode: 1, desc: '帮助中心' },
  ResultFeedback: { versionCode: 1, desc: '老版答题反馈' },
  EnergyShow: { versionCode: 1, desc: '常驻-能量榜单' },
  ScreenshotAnimation: { versionCode: 1, desc: '截图动画' },
  CameraUpload: { versionCode: 1, desc: '拍照上传' },
};

/** What a tip of the learning companion is about: the values of its field `fun`. */
export const AiTipsKind = { ErrorNode: 1, MultiInactive: 2, LeaveSeat: 3, DistanceMonitor: 4 } as const;
export type AiTipsKind = ValueOf<typeof AiTipsKind>;

/** How the teacher praises a student: the values of `data.type` in the record of `singlePraise`. */
export const PraiseKind = { Support: 0, Touch: 1, Love: 2 } as const;
