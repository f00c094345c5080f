import type { ValueOf } from './table';

/** One question with its own packages, or a paper of many. */
export const ISourceListType = { SINGLE: 1, EXAMPAPER: 2 } as const;
export type ISourceListType = ValueOf<typeof ISourceListType>;

/** Tasks under which requests queue; the values are the page's method names. */
export const ITASKS = {
  PROGRAM_LIST: 'exerciseBookProgramList',
  SOURCE_LIST: 'exerciseBookSourceList',
  OPEN_COCOS: 'exerciseBookOpenCocos',
  CLOSE_COCOS: 'exerciseBookCloseCocos',
  CHANGE_TID: 'exerciseBookChangeTid',
} as const;
export type ITASKS = ValueOf<typeof ITASKS>;

/** What a question opens with: itself, the right answer, or the student's own. */
export const IViewModel = { QUESTION: 0, ANSWER: 1, MYANSWER: 2 } as const;
export type IViewModel = ValueOf<typeof IViewModel>;

export const IOpenCocosResultType = { SUCCESS: 1, SOURCEERROR: 2, FAIL: 3, FRAMEWORKERROR: 4 } as const;
export type IOpenCocosResultType = ValueOf<typeof IOpenCocosResultType>;

export const ICocosRegisterStatus = {
  SUCCESS: 0,
  ALREADY_REGISTERED: 1,
  INVALID_CONFIG: 2,
  REGISTER_FAILED: 3,
} as const;
export type ICocosRegisterStatus = ValueOf<typeof ICocosRegisterStatus>;
