/**
 * The tracking platform can show a page with its events marked. A script in the page does that; the platform asks for
 * it by a message.
 */
import { page as pageGlobals } from '../page-globals';
import { isRecord } from '../records';
import { originOf } from '../settings';

const SCRIPT_ID = 'visionId';

/** Loads the script at the platform's first message, and removes it at the next. */
export function handleMessage({ data, origin }: Pick<MessageEvent, 'data' | 'origin'>): void {
  const isAllowed = [originOf('tracking'), originOf('testing')].some(
    host => host !== '' && new URL(host).origin === origin,
  );
  if (!isAllowed || !isRecord(data) || !data.loaded) return;
  const loadedScript = document.getElementById(SCRIPT_ID);
  if (loadedScript) {
    loadedScript.remove();
    clearInterval(pageGlobals.visionTimer);
    return;
  }
  const script = document.createElement('script');
  script.id = SCRIPT_ID;
  script.src = `${originOf('testing')}/static/autotrack/qmvDemo/h5_vision.js`;
  document.head.append(script);
}
