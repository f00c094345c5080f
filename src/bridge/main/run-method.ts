import { type CallTexts, logBegin, logDone, logFailure } from './call-log';
import type { PageCall, PageMethod } from './page-call';

/** A call that fails is logged once and not answered; the next one finds everything as before. */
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
