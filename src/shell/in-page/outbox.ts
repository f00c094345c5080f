import type { TextPieces } from '../messages/text-pieces';
import type { ValueCodec } from '../messages/value-codec';
import type { Transferable } from '../types';
import type { LastWord, PortConfig } from './port-script';

/** The messages of a page to the shell. */
export interface Outbox {
  /** The document is being replaced or closed, and may no longer get answers. */
  isPageLeaving(): boolean;
  post(kind: string, key: string, channel: string, values: Transferable): void;
  /** Sends all that waits at once. */
  flush(): void;
  /** The shell has taken a piece of a long message. */
  onPieceTaken(): void;
}

/**
 * Runs in the page: uses nothing from this module but types. `sendToShell` is the engine's function. Whatever is needed
 * later is taken before the page can change it.
 */
export function makeOutbox(
  { lastWordPrefix, piecesAtOnce, secret }: PortConfig,
  isRootFrame: boolean,
  sendToShell: (text: string) => void,
  encode: ValueCodec['encode'],
  cut: TextPieces['cut'],
): Outbox {
  const { stringify } = JSON;
  const documentId = Math.random();
  let lastWordCount = 0;
  /**
   * The document that is being left. Pages save the student's work then, but the engine no longer delivers all messages.
   * The script can outlive it, as `FRAME_SCRIPT` explains.
   */
  let leavingDocument: Document | null = null;
  const isPageLeaving = () => leavingDocument === document;
  const setLeaving = ({ type, isTrusted }: Event) => {
    if (!isTrusted) return;
    leavingDocument = type === 'pagehide' ? document : null;
    if (leavingDocument) flushAsLastWords();
  };
  addEventListener('pagehide', setLeaving, true);
  addEventListener('pageshow', setLeaving, true);

  /**
   * A message that waits to be sent. A long one goes in pieces, so that other pages' messages get through in between,
   * and the page's next messages wait for it. `body` is all but its first part, which has the kind and the key.
   */
  type Message = { kind: string; body: string[]; pieces: string[]; sentCount: number; next: Message | null };
  let firstMessage: Message | null = null;
  let lastMessage: Message | null = null;
  let unacknowledgedCount = 0;
  const send = (isFlush: boolean) => {
    while (firstMessage && (isFlush || unacknowledgedCount < piecesAtOnce)) {
      const { pieces, sentCount } = firstMessage;
      firstMessage.sentCount += 1;
      if (firstMessage.sentCount < pieces.length) unacknowledgedCount += 1;
      else firstMessage = firstMessage.next;
      sendToShell(pieces[sentCount]!);
    }
  };

  // Put together as text, so that nothing the page has changed can alter what kind of message it is.
  const addHead = (kind: string, key: string, [start, ...texts]: string[]) => [
    `["${kind}",${stringify(key)},${start}`,
    ...texts,
  ];
  /**
   * Sends a message of a page that is being left both through the engine and through the window's page, because only
   * one of the two may still work. By the key the shell notices a message that arrives twice.
   */
  const sendLastWord = (kind: string, body: string[]) => {
    lastWordCount += 1;
    const texts = addHead(kind, `${lastWordPrefix}${documentId}-${lastWordCount}`, body);
    const word: LastWord = { secret, text: texts.join(''), isRootFrame };
    window.top!.postMessage(word, '*');
    for (const piece of cut(texts)) sendToShell(piece);
  };
  const flushAsLastWords = () => {
    for (; firstMessage; firstMessage = firstMessage.next) sendLastWord(firstMessage.kind, firstMessage.body);
  };

  return {
    isPageLeaving,
    post(kind, key, channel, values) {
      const [json, ...texts] = encode(values);
      const body = [`${stringify(`${channel}`)}]\n${json}`, ...texts];
      if (isPageLeaving()) return sendLastWord(kind, body);
      const message = { kind, body, pieces: cut(addHead(kind, key, body)), sentCount: 0, next: null };
      if (firstMessage) lastMessage!.next = message;
      else firstMessage = message;
      lastMessage = message;
      send(false);
    },
    flush: () => send(true),
    onPieceTaken() {
      unacknowledgedCount -= 1;
      send(false);
    },
  };
}
