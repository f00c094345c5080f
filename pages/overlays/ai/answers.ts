/** The options that the room page sends with its feedback on an answer. */

export interface FeedbackOptions {
  /** 0 right, 4 wrong, 3 took part. */
  type?: number | string;
  tipsContent?: string;
  creditClerk?: number | string;
  /** `currency`: a picture for the short feedback, the folder of an animation for the long one. */
  skin?: { currency?: string };
  isLowDevice?: boolean;
}

const RIGHT = '0';
const JOINED = '3';
const WRONG = '4';

export function kindOf<Other extends string>({ type }: FeedbackOptions, fallbackKind: Other) {
  if (String(type) === RIGHT) return 'right';
  return String(type) === WRONG ? 'wrong' : fallbackKind;
}

/** What the drawings tell, in words for screen readers. */
export const HEADLINES = { right: '回答正确', wrong: '没答对哦', join: '积极参与', submit: '已提交' };

/** "+12" is 12. Text that is no number is NaN, for which `digitsOf` has no digits. */
export const creditOfAnswer = ({ creditClerk }: FeedbackOptions): number =>
  creditClerk ? Number(String(creditClerk).replace('+', '')) : 0;

export const digitsOf = (credit: number): string[] => (Number.isNaN(credit) ? [] : [...String(credit)]);

export const isCelebrated = (options: FeedbackOptions): boolean =>
  String(options.type) === JOINED || (String(options.type) === RIGHT && creditOfAnswer(options) > 0);
