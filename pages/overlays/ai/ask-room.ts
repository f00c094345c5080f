/** Questions to the room page, which answers on the same bus. */
import type { OverlayHost } from './host';
import { overlayLog } from './logger';
import { COMMON_UI_ON_ROOM } from './vocabulary';

/** A room page that is silent for so long has gone, or no longer knows the overlay. */
const SILENCE_LIMIT_MS = 3000;

/** A plain copy, which can be sent to another page. */
export function deepClone<Value>(value: Value): Value {
  try {
    return JSON.parse(JSON.stringify(value || {}));
  } catch (error) {
    overlayLog.error('deepClone', error);
    return {} as Value;
  }
}

/**
 * Tells the room page that an overlay has closed, and returns whether it may be removed. Without an answer it may: what
 * the student no longer sees must not lie over the lesson.
 */
export function reportClose({ invokeEmitOn }: OverlayHost, overlay: object): Promise<unknown> {
  return new Promise(resolve => {
    const timer = setTimeout(() => {
      overlayLog.warn('[COMMON_UI_CLOSE] no answer', overlay);
      resolve(true);
    }, SILENCE_LIMIT_MS);
    invokeEmitOn.emit(COMMON_UI_ON_ROOM.COMMON_UI_CLOSE, overlay, (answer: unknown) => {
      clearTimeout(timer);
      resolve(answer);
    });
  });
}
