import { type CallTexts, logBegin, logDone, logFailure } from './call-log';
import type { PageCall, PageMethod } from './page-call';

/** Runs a method for a page. A failure is only logged: the page isn't told. */
export async function runMethod(
  name: string,
  method: PageMethod,
  call: PageCall,
  texts: CallTexts,
): Promise<void> {
  try {
    logBegin(texts, name, call.args);
    await method(call);
    logDone(texts, name);
  } catch (error) {
    logFailure(texts, name, error);
  }
}
