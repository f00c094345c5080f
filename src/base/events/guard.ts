import { MAX_RETRY_COUNTER } from '../../vocabulary';
import { TryCatchLog } from '../log/logger';
import { messageOf } from '../tools/failures';
import { globalEventHub, IAppGlobalEventEnumV2 } from './lifecycle-hub';

type Method<This, Args extends unknown[], Result> = (this: This, ...args: Args) => Result;

/**
 * Keeps a method from throwing. With a default value, the first failure returns that value. Without one, the method is
 * tried three times, each failure is logged and announced, and the result is undefined. If the method returns a promise
 * that rejects, the caller has to handle it.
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
      // Only methods whose callers can do without a result are guarded without a default value.
      return undefined as Result;
    };
}

function reportFailure(method: string, error: unknown): void {
  const message = messageOf(error);
  TryCatchLog.error(`An error occurred in method ${method}, error detail: ${message}`);
  globalEventHub.emit(IAppGlobalEventEnumV2.CATCH_ERROR_METHOD, { method, message });
}
