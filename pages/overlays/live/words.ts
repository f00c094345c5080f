/** What answers and titles are called between the classroom page and its overlays. */
import type { ValueOf } from '../../../src/vocabulary/table';

export const AnswerType = {
  AnswerRight: 0,
  NotPartake: 1,
  NotAnswer: 2,
  Partake: 3,
  AnswerWrong: 4,
  KeepTrying: 11,
  // Shown without a credit award:
  Partake_1: 12,
  NotPartake_1: 13,
  Partake_Video_Speech: 14,
  AnswerRightNoCredit: 15,
  AnswerWrongNoCredit: 16,
} as const;
export type AnswerType = ValueOf<typeof AnswerType>;

/** What the drawings of the boards say, for screen readers. */
export const SPOKEN_HEADLINES: Partial<Record<number, string>> = {
  [AnswerType.AnswerRight]: '回答正确',
  [AnswerType.NotPartake]: '没有作答',
  [AnswerType.NotAnswer]: '没有作答',
  [AnswerType.Partake]: '积极参与',
  [AnswerType.AnswerWrong]: '没答对哦',
  [AnswerType.KeepTrying]: '继续加油',
  [AnswerType.Partake_1]: '参与成功',
  [AnswerType.NotPartake_1]: '没有参与',
  [AnswerType.Partake_Video_Speech]: '讲得真棒',
  [AnswerType.AnswerRightNoCredit]: '回答正确',
  [AnswerType.AnswerWrongNoCredit]: '没答对哦',
};

export const LabelLevel = { None: 0, Excellent: 1, Elite: 2, SuperStudent: 3, God: 4 } as const;
export type LabelLevel = ValueOf<typeof LabelLevel>;

/** Whether the title stands before or after the line of praise. */
export const LabelPosition = { Front: 0, Back: 1 } as const;

/** Where a wrong answer stands beside the right one, both are cut to this width. */
export const ANSWER_CLIP_WIDTH = 8;
export const ENHANCED_PRAISE_TEXT = '你太棒啦，老师给你点赞啦！';
