import type { Session, SessionEvents } from './live-stream';

/** Milliseconds between two checks, and for the playlist's host to answer. */
const INTERVAL = 10_000;

/**
 * Watches an element that plays a live playlist. The browser gives the stream up after some seconds without the
 * playlist's host. After a minute, or if the playlist begins anew, it waits for ever with the last picture.
 */
export function watchPlaylist(element: HTMLVideoElement, address: string, { lost }: SessionEvents): Session {
  const listeners = new AbortController();
  const { signal } = listeners;
  let position = -1;
  let known = '';
  const close = () => {
    clearInterval(timer);
    listeners.abort();
  };
  const end = (code: number, reason: string) => {
    if (signal.aborted) return;
    close();
    lost({ code, reason, wait: 0 });
  };
  const check = async () => {
    const isStuck = !element.paused && element.currentTime === position;
    position = element.currentTime;
    const text = isStuck ? await read(address) : '';
    // A playlist that stays the same belongs to a teacher who has stopped. Played again, it would repeat the last words.
    if (isStuck && (!text || (known && text !== known))) end(-1, 'the playlist is stuck');
    known = text;
  };
  const timer = setInterval(check, INTERVAL);
  element.addEventListener('error', () => end(element.error!.code, element.error!.message), { signal });
  return {
    get seconds() {
      return element.currentTime;
    },
    close,
  };
}

/** Resolves to an empty text if the host doesn't answer, or has no such playlist. */
async function read(address: string): Promise<string> {
  try {
    const answer = await fetch(address, { credentials: 'include', signal: AbortSignal.timeout(INTERVAL) });
    return answer.ok ? await answer.text() : '';
  } catch {
    return '';
  }
}
