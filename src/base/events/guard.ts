import { MAX_RETRY_COUNTER } from '../../vocabulary';
import { TryCatchLog } from '../log/logger';
import { messageOf } from '../tools/failures';
import { globalEventHub, IAppGlobalEventEnumV2 } from './lifecycle-hub';

type Method<This, Args extends unknown[], Result> = (this: This, ...args: Args) => Result;

/**
 * Guards a method against throwing. With a default value, that is the answer at once; without one, three attempts
 * are made, each failure is logged and announced, and the answer is nothing. What a method's promise comes to is its
 * caller's business.
 */
export function tryCatchDecorator(defaultValue?: unknown) {
  return <This, Args extends unknown[], Result>(
    method: Method<This, Args, Result>,
    { name }: { name: string | symbol },
  ): Method<This, Args, Result> =>
    function (...args) {
      for (let attempt = 0; attempt < MAX_RETRY_COUNTER; attempt++) {
        try {
          return method.apply(this, args);
        } catch (error) {
          if (defaultValue !== undefined) return defaultValue as Result;
          reportFailure(String(name), error);
        }
      }
      TryCatchLog.error(`method:${String(name)} Exceeded maximum number of retries, giving up!!!`);
      // The guarded methods without a default are those whose callers expect no answer.
      return undefined as Result;
    };
}

function reportFailure(method: string, error: unknown): void {
  const message = messageOf(error);
  TryCatchLog.error(`An error occurred in method ${method}, error detail: ${message}`);
  globalEventHub.emit(IAppGlobalEventEnumV2.CATCH_ERROR_METHOD, { method, message });
}
