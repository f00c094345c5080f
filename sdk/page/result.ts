import type { Data, Handler } from '../native/reply';

/** An answer as the app gives it. Apps put its code into `code` or into `errcode`. */
export interface Answer {
  callbackKey?: string;
  /** The same key, left in the answer for the page. */
  __callbackKey__?: string;
  code?: number;
  errcode?: number;
  // biome-ignore lint/suspicious/noExplicitAny: every action has its own data
  data?: any;
}

export interface Outcome {
  isSuccess: boolean;
  // biome-ignore lint/suspicious/noExplicitAny: every action has its own data
  value: any;
}

/** Tells success from failure. 404: the app doesn't know the action. `callResult: false` in the data: a refusal. */
export function outcomeOf(answer: Answer | undefined): Outcome {
  const { code, errcode, data } = answer ?? {};
  const isMissing = code === 404 || errcode === 404;
  if (!data || !(isMissing || code === 200 || errcode === 200)) {
    return { isSuccess: !isMissing, value: answer ?? {} };
  }
  const isRefused = code === 200 && data.callResult === false;
  return { isSuccess: !isMissing && !isRefused, value: withKey(data, answer?.__callbackKey__) };
}

/**
 * The promise of an action. `request` settles it; if `request` throws, it rejects. The page's own `handler` is called
 * with the same value, each time that `request` settles. A page that passes `handler` needn't handle the promise: a
 * rejection then is no unhandled one.
 */
export function createActionPromise(
  handler: Handler | undefined,
  request: (settle: (outcome: Outcome) => void) => void,
): Promise<Outcome['value']> {
  const result = new Promise<Outcome['value']>((resolve, reject) => {
    let isSettled = false;
    const settle = ({ isSuccess, value }: Outcome) => {
      isSettled = true;
      if (isSuccess) resolve(value);
      else reject(value);
      handler?.(value);
    };
    try {
      request(settle);
    } catch (error) {
      // Once it is settled, the error comes from `handler`, which isn't called a second time.
      if (!isSettled) settle({ isSuccess: false, value: error });
    }
  });
  if (handler) result.catch(() => {});
  return result;
}

function withKey(data: unknown, __callbackKey__: string | undefined): unknown {
  const isRecord = typeof data === 'object' && !Array.isArray(data);
  return isRecord && __callbackKey__ ? { ...data, __callbackKey__ } : data;
}

/** The promise of an action, with the arguments of the call. */
export type Result = Promise<Outcome['value']> & {
  _action_name: string;
  _action_params: Data | undefined;
  _action_callback: Handler | undefined;
  _action_callback_key: string | undefined;
};
