import type { Data, Handler } from '../native/reply';

/** An answer as the app gives it, under one of two names for its code. */
export interface Answer {
  callbackKey?: string;
  /** The key again, for those who get the answer. */
  __callbackKey__?: string;
  code?: number;
  errcode?: number;
  // biome-ignore lint/suspicious/noExplicitAny: every action has its own data
  data?: any;
}

export interface Outcome {
  isGood: boolean;
  // biome-ignore lint/suspicious/noExplicitAny: every action has its own data
  value: any;
}

/** What an answer means: an app that doesn't know the action says 404, and a refusal stands in the data. */
export function judge(answer: Answer | undefined): Outcome {
  const { code, errcode, data } = answer ?? {};
  const isMissing = code === 404 || errcode === 404;
  if (!data || !(isMissing || code === 200 || errcode === 200)) {
    return { isGood: !isMissing, value: answer ?? {} };
  }
  const isRefused = code === 200 && data.callResult === false;
  return { isGood: !isMissing && !isRefused, value: withKey(data, answer?.__callbackKey__) };
}

/**
 * The promise of an action, which `ask` settles, or which fails with it. The page's answer function hears the same, as often
 * as `ask` tells it; a failure that it heard of is no error of the page, so nobody has to look at the promise too.
 */
export function outcomeOf(
  answer: Handler | undefined,
  ask: (settle: (outcome: Outcome) => void) => void,
): Promise<Outcome['value']> {
  const result = new Promise<Outcome['value']>((resolve, reject) => {
    const settle = ({ isGood, value }: Outcome) => {
      if (isGood) resolve(value);
      else reject(value);
      answer?.(value);
    };
    try {
      ask(settle);
    } catch (error) {
      settle({ isGood: false, value: error });
    }
  });
  if (answer) result.catch(() => {});
  return result;
}

function withKey(data: unknown, __callbackKey__: string | undefined): unknown {
  const isRecord = typeof data === 'object' && !Array.isArray(data);
  return isRecord && __callbackKey__ ? { ...data, __callbackKey__ } : data;
}

/** An action on its way, with what was asked. */
export type Result = Promise<Outcome['value']> & {
  _action_name: string;
  _action_params: Data | undefined;
  _action_callback: Handler | undefined;
  _action_callback_key: string | undefined;
};
