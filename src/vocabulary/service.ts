import { enumOf, type ValueOf } from './table';

export const responseCode = {
  SUCCESS: 200,
  INVALID_ERROR: 400,
  UN_AUTHORIZED: 401,
  FORBIDDEN: 403,
  NOT_FOUND: 404,
  NOT_ACCEPT_ABLE: 406,
  INTERNAL_SERVER_ERROR: 500,
  SERVER_UNAVAIL_ABLE: 503,
  FILE_READ_ERROR: 1001,
} as const;
export type responseCode = ValueOf<typeof responseCode>;

/** Which set of request-domain rules is fetched: before class, or in class. */
export const CourseStatus = enumOf('Front', 'Ing');
export type CourseStatus = ValueOf<typeof CourseStatus>;

/** Store key of the rules in force. */
export const CloudRulesKey = { CloudRules: 'EV2CloudRules' } as const;

/** The two groups of the rules file, before class and in class. */
export const CloudRulesTmpKey = { Nostrel: 'nostrel', Course: 'course' } as const;
export type CloudRulesTmpKey = ValueOf<typeof CloudRulesTmpKey>;
