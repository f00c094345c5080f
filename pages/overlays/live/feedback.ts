/** What the student is told about an answer, worked out from the record that the classroom page sends. */
import { clipByDisplayWidth } from '../../room/data/text-width';
import type { VectorAnimation } from '../../room/themes/theme-files';
import { getSkinLottie, handlerTipsContent } from '../kit/animation';
import { loadShippedAnimation } from './shipped';
import { ANSWER_CLIP_WIDTH, AnswerType, LabelLevel, LabelPosition } from './words';

export interface Title {
  id?: number | string;
  /** Where the picture of its name lies. */
  url?: string;
  name?: string;
}
/** How far the student is on the way to the next title. */
export interface TitleProgress {
  current?: Title | null;
  next?: Title | null;
  leftUrl?: string;
  rightUrl?: string;
  /** 1 when this answer brought a title. */
  labelChanged?: number | string;
  currentLabelSize?: number | string;
  currentLabelPreRightNum?: number | string;
  currentLabelRightNum?: number | string;
}
interface TitleFields {
  labelInfo?: Partial<TitleProgress>;
  currentLabel?: number | string;
  currentLabelUrl?: string;
  currentLabelName?: string;
  nextLabel?: number | string;
  nextLabelUrl?: string;
  nextLabelName?: string;
}
export interface AnswerData extends TitleFields {
  type?: number;
  creditClerk?: number | string;
  tipsContent?: string;
  rightAnswer?: string;
  selfAnswer?: string;
  isPlayBack?: boolean;
  label?: number;
  labelPosition?: number | null;
  /** The folder of the lesson's theme, if it has one. */
  hasThemePath?: string;
  skinOptions?: Record<string, string> | null;
  isEnhancedLabel?: boolean;
  isLowDevice?: boolean;
  isAIAccompany?: boolean;
  bizExtData?: (TitleFields & { aiRemind?: { multiCorrect?: { num?: number | string } | null } }) | null;
}

interface Kind {
  /** The key of the theme's own board in `skinOptions`. */
  skinKey?: string;
  panelName: string;
  soundName: string;
  /** Shows only the board: no credit, no title. */
  showsOnlyBoard?: boolean;
  isDark?: boolean;
}
export const FEEDBACK_KINDS: Partial<Record<number, Kind>> = {
  [AnswerType.AnswerRight]: { skinKey: 'right', panelName: 'right', soundName: 'right' },
  [AnswerType.NotPartake]: { skinKey: 'noJoin', panelName: 'noJoin', soundName: 'noJoin' },
  [AnswerType.NotAnswer]: { skinKey: 'noJoin', panelName: 'noJoin', soundName: 'noJoin' },
  [AnswerType.Partake]: { skinKey: 'join', panelName: 'join', soundName: 'join' },
  [AnswerType.AnswerWrong]: { skinKey: 'wrong', panelName: 'wrong', soundName: 'wrong' },
  [AnswerType.KeepTrying]: { skinKey: 'keepTrying', panelName: 'keepTrying', soundName: 'keepTrying' },
  [AnswerType.Partake_1]: { skinKey: 'join_1', panelName: 'join_1', soundName: 'join', showsOnlyBoard: true },
  [AnswerType.NotPartake_1]: {
    skinKey: 'noJoin_1',
    panelName: 'noJoin_1',
    soundName: 'noJoin',
    showsOnlyBoard: true,
  },
  [AnswerType.Partake_Video_Speech]: {
    panelName: 'join_video_speech',
    soundName: 'join-video-speech',
    showsOnlyBoard: true,
    isDark: true,
  },
  [AnswerType.AnswerRightNoCredit]: {
    skinKey: 'digital_right',
    panelName: 'right_no_credit',
    soundName: 'right',
    showsOnlyBoard: true,
    isDark: true,
  },
  [AnswerType.AnswerWrongNoCredit]: {
    skinKey: 'digital_wrong',
    panelName: 'wrong_no_credit',
    soundName: 'wrong',
    showsOnlyBoard: true,
    isDark: true,
  },
};

/** "+12" is 12. */
export const creditOf = ({ creditClerk }: AnswerData): number =>
  Number(String(creditClerk || 0).replace('+', ''));

/** How many answers in a row were right, where the learning companion counts them. */
export function streakOf({ isAIAccompany, type, bizExtData }: AnswerData): number | string {
  if (!isAIAccompany || type !== AnswerType.AnswerRight) return 0;
  const streak = bizExtData?.aiRemind?.multiCorrect;
  if (streak === null) console.error('[common-ui] [EnhancedFeedback] 设置连对失败', streak);
  return streak?.num || 0;
}

/** The record's own fields override those in its `bizExtData`. */
export function titlesOf(data: AnswerData) {
  const bizExtData = data.bizExtData ?? {};
  const readField = <Name extends keyof TitleFields>(name: Name) => data[name] || bizExtData[name];
  const current: Title = {
    id: readField('currentLabel'),
    url: readField('currentLabelUrl'),
    name: readField('currentLabelName'),
  };
  const next: Title = {
    id: readField('nextLabel'),
    url: readField('nextLabelUrl'),
    name: readField('nextLabelName'),
  };
  const progress: TitleProgress = { current, next, ...readField('labelInfo') };
  const hasChanged = String(progress.labelChanged) === '1';
  return { current, next, progress, hasChanged };
}

export interface Tips {
  text: string;
  /** In place of the text: the student's answer beside the right one. */
  answers?: { self: string; right: string };
  title?: string;
}

export function tipsOf(data: AnswerData): Tips {
  const { type, isPlayBack, rightAnswer, selfAnswer, label } = data;
  const text = handlerTipsContent(data.tipsContent);
  const { current, next, hasChanged } = titlesOf(data);
  const name = (hasChanged && current.name) || next.name;
  const isTitleBehind = (data.labelPosition ?? LabelPosition.Back) === LabelPosition.Back;
  const hasTitle = label !== LabelLevel.None && isTitleBehind && name;
  const tips: Tips = { text: adaptTipsToAnswerType(type, text), title: hasTitle ? `【${name}】` : undefined };
  if (type === AnswerType.AnswerWrong && !isPlayBack && (rightAnswer ?? '') !== (selfAnswer ?? '')) {
    const clipAnswer = (answer?: string) => clipByDisplayWidth(String(answer ?? ''), 0, ANSWER_CLIP_WIDTH);
    tips.answers = { self: clipAnswer(selfAnswer), right: clipAnswer(rightAnswer) };
  }
  return tips;
}

export const adaptTipsToAnswerType = (type: number | undefined, text: string): string =>
  type === AnswerType.NotAnswer ? text.replace('积极作答', '积极参与') : text;

/** The theme's animation in this folder, where there is one. */
export async function loadThemeAnimation(
  hasThemePath?: string,
  folder?: string,
): Promise<VectorAnimation | undefined> {
  return hasThemePath && folder ? getSkinLottie(`${hasThemePath}/${folder}`) : undefined;
}

/** Digits that fit onto the badge in full size; a longer number is drawn smaller. */
const BADGE_DIGIT_COUNT = 3;

/** The badge of a streak has the number in two layers, one for its edge. */
export async function createStreakBadge(streak: number | string): Promise<VectorAnimation | undefined> {
  const badge = structuredClone(await loadShippedAnimation('multi-correct'));
  const layers = badge?.layers as { t?: { d: { k: { s: { t: string; s: number } }[] } } }[] | undefined;
  for (const layerIndex of [1, 2]) {
    const text = layers?.[layerIndex]?.t?.d.k[0]?.s;
    if (!text) throw new Error('The badge has no number');
    text.t = String(streak);
    text.s *= Math.min(1, BADGE_DIGIT_COUNT / text.t.length);
  }
  return badge;
}
