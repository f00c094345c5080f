import type { Session, SessionEvents } from './live-stream';

/** The time between two checks, and the time limit of each request for the playlist. */
const CHECK_INTERVAL_MS = 10_000;

/**
 * Watches an element that plays a live playlist. The browser gives the stream up after some seconds without the
 * playlist's host. After a minute, or if the playlist begins anew, it waits for ever with the last picture.
 */
export function watchPlaylist(
  element: HTMLVideoElement,
  address: string,
  { onLost }: SessionEvents,
): Session {
  const abortController = new AbortController();
  const { signal } = abortController;
  let lastPosition = -1;
  let lastText = '';
  const close = () => {
    clearInterval(timer);
    abortController.abort();
  };
  const endSession = (code: number, reason: string) => {
    if (signal.aborted) return;
    close();
    onLost({ code, reason, retryAfterSeconds: 0 });
  };
  const check = async () => {
    const isStuck = !element.paused && element.currentTime === lastPosition;
    lastPosition = element.currentTime;
    const text = isStuck ? await fetchText(address) : '';
    // A playlist that stays the same belongs to a teacher who has stopped. Played again, it would repeat the last words.
    if (isStuck && (!text || (lastText && text !== lastText))) endSession(-1, 'the playlist is stuck');
    lastText = text;
  };
  const timer = setInterval(check, CHECK_INTERVAL_MS);
  element.addEventListener('error', () => endSession(element.error!.code, element.error!.message), {
    signal,
  });
  return {
    get secondsPlayed() {
      return element.currentTime;
    },
    close,
  };
}

/** Resolves to an empty text if the host doesn't answer, or has no such playlist. */
async function fetchText(address: string): Promise<string> {
  try {
    const response = await fetch(address, {
      credentials: 'include',
      signal: AbortSignal.timeout(CHECK_INTERVAL_MS),
    });
    return response.ok ? await response.text() : '';
  } catch {
    return '';
  }
}
