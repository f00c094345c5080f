/** The data of the signals by which a teacher shows an overlay over the lesson: which one, and what it shows. */
import type { AiUIInjectMessage } from '../../pages/overlays/ai/vocabulary';
import type { CommonUIApi } from '../../pages/room/overlays/overlay-api';

/** The overlays that a signal can open. What an overlay needs beside the teacher's record, the page adds. */
type OpenableOverlay =
  | 'enhancedFeedback'
  | 'resultFeedback'
  | 'enhancedPraise'
  | 'singlePraise'
  | 'knockblackboard'
  | 'bigSkill'
  | 'energyShow'
  | 'aiTipsShow'
  | 'cameraUpload'
  | 'screenShotAnimation'
  | 'helpCenter'
  | 'dialog';
export type OverlaySignal = {
  open: Extract<keyof CommonUIApi, OpenableOverlay>;
  record: Record<string, unknown>;
};

const createFeedback = (record: object): OverlaySignal => ({
  open: 'enhancedFeedback',
  record: { ...record },
});
const createOlderFeedback = (record: object): OverlaySignal => ({
  open: 'resultFeedback',
  record: { ...record },
});
const createPraise = (type: number, content: string): OverlaySignal => ({
  open: 'singlePraise',
  record: { data: { type, content } },
});
const createGroups = (scores: readonly number[]) =>
  ['火箭队', '海豚队', '银杏队', '星星队'].map((groupName, index) => ({
    groupId: index + 1,
    groupName,
    score: scores[index],
    totalScore: 100,
  }));
const createEnergyBoard = (isFinish: 0 | 1, scores: readonly number[]): OverlaySignal => ({
  open: 'energyShow',
  record: { data: { isFinish, groupInfo: createGroups(scores) } },
});
const TITLE_FIELDS = {
  currentLabel: 1,
  currentLabelName: '小学霸',
  nextLabel: 2,
  nextLabelName: '小精英',
  labelInfo: { currentLabelSize: 5, currentLabelPreRightNum: 2, currentLabelRightNum: 3 },
};

export const overlaySignals = {
  答对了: createFeedback({
    type: 0,
    creditClerk: '+12',
    tipsContent: '再答对两题就能成为',
    ...TITLE_FIELDS,
    bizExtData: { aiRemind: { multiCorrect: { num: 3 } } },
  }),
  得到称号: createFeedback({
    type: 0,
    creditClerk: '+20',
    tipsContent: '恭喜你成为',
    ...TITLE_FIELDS,
    labelInfo: { labelChanged: 1, currentLabelSize: 5, currentLabelPreRightNum: 4, currentLabelRightNum: 5 },
  }),
  答错了: createFeedback({
    type: 4,
    creditClerk: 2,
    rightAnswer: '20 米',
    selfAnswer: '24 米',
    ...TITLE_FIELDS,
    label: 0,
  }),
  没有作答: createFeedback({ type: 2, tipsContent: '下次要积极作答哦' }),
  参与了: createFeedback({ type: 3, creditClerk: '+5', tipsContent: '谢谢你的参与' }),
  继续加油: createFeedback({ type: 11, creditClerk: 1, tipsContent: '离正确答案很近了' }),
  说得好: createFeedback({ type: 14 }),
  旧版答对: createOlderFeedback({
    type: 0,
    creditClerk: '+3',
    energyClerk: '+5',
    tipsContent: '奖励已经到账啦',
  }),
  旧版答错: createOlderFeedback({ type: 4, rightAnswer: '20 米', selfAnswer: '24 米', collectSubject: true }),
  老师点赞: { open: 'enhancedPraise', record: { isSelf: true } },
  旧版表扬: createPraise(0, '你真棒'),
  摸摸头: createPraise(1, '别着急，慢慢来'),
  比心: createPraise(2, '老师喜欢你的想法'),
  敲黑板: { open: 'knockblackboard', record: {} },
  放大招: { open: 'bigSkill', record: {} },
  能量比赛: createEnergyBoard(0, [12, 30, 22, 8]),
  能量结果: createEnergyBoard(1, [66, 82, 66, 40]),
  错题提醒: { open: 'aiTipsShow', record: { show: true, fun: 1, msg: '这道题放进错题本啦' } },
  互动提醒: {
    open: 'aiTipsShow',
    record: { show: true, fun: 2, msg: '老师正在等大家回答，想一想再举手吧' },
  },
  拍照上传: { open: 'cameraUpload', record: { tips: '把你画的长方形放进镜头里' } },
  截图: { open: 'screenShotAnimation', record: {} },
  帮助中心: { open: 'helpCenter', record: {} },
  提问: {
    open: 'dialog',
    record: {
      useEV2Client: false,
      title: '休息一下',
      msg: '已经上课二十分钟了\n<b>站起来</b>活动活动吧',
      confirmBtn: { text: '好的' },
    },
  },
} as const satisfies Record<string, OverlaySignal>;
export type OverlayName = keyof typeof overlaySignals;

/** The same for an AI class, whose page passes these records to the overlays unchanged. */
export const aiOverlaySignals = {
  答对了: {
    type: 'EnhancedFeedback',
    params: { type: 0, creditClerk: '+10', tipsContent: '本次学分 +10，继续加油' },
  },
  答错了: { type: 'EnhancedFeedback', params: { type: 4, tipsContent: '再想一想，你离答案很近了' } },
  参与了: { type: 'EnhancedFeedback', params: { tipsContent: '谢谢你的参与' } },
  简单答对: {
    type: 'Feedback',
    params: { type: 0, creditClerk: '+10', tipsContent: '奖励已经放进你的口袋啦' },
  },
  简单答错: { type: 'Feedback', params: { type: 4, tipsContent: '看看图形的每一条边' } },
  已提交: { type: 'Feedback', params: { tipsContent: '老师收到你的答案啦' } },
  下课: { type: 'Classover' },
} as const satisfies Record<string, AiUIInjectMessage>;
