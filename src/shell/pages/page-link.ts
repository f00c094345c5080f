import type { Protocol } from 'devtools-protocol';
import type { EngineSession } from '../engine/session';
import type { PageNews } from '../in-page/port-script';
import { GrowingText } from '../messages/growing-text';
import { PIECE_TAKEN, PIECES_AT_ONCE, textPieces } from '../messages/text-pieces';
import { valueCodec } from '../messages/value-codec';
import type { SenderFrame, Transferable } from '../types';

type DeliveryKind = 'push' | 'answer' | 'failure';
export interface PageMessage {
  /** "block" and "start" block the page until they are answered. */
  kind: 'send' | 'ask' | 'block' | 'start';
  key: string;
  channel: string;
  args: Transferable[];
  frame: SenderFrame;
  /** Throws when the value cannot be copied. */
  answer(kind: 'answer' | 'failure', value: Transferable): void;
  /** Pushes to the document that was there when the message arrived. */
  reply(channel: string, values: Transferable[]): void;
}

export interface LinkOwner {
  readonly bindingName: string;
  readonly secret: string;
  urlOfFrame(frameId: string): string;
  /** How many letters a message from this frame may have. */
  getMaxMessageLength(frameId: string): number;
  onMessage(message: PageMessage): void;
  onNews(news: PageNews): void;
  /** Sends a message through the window's page, while the engine holds back those to the page itself. */
  sendThroughHostPage(message: { secret: string; text: string }): void;
}

/** The function by which a document receives messages, and the messages that are on their way to it. */
interface Receiver {
  objectId: string;
  lastNumber: number;
  /** Messages that the document has not yet confirmed, by number, the oldest first. */
  unconfirmedMessages: Map<number, string[]>;
  /** Pieces that wait for their turn. The last piece of a message has that message's number. */
  waitingPieces: { piece: string; endedMessageNumber?: number }[];
  /** Pieces of long messages that the engine has not yet handed over. */
  untakenPieceCount: number;
}

/** Reads a page's message: one line with its kind, key and channel, then the values. */
export function readMessage(text: string) {
  const lineEnd = text.indexOf('\n');
  const [kind, key, channel] = JSON.parse(text.slice(0, lineEnd));
  return { kind, key, channel, values: valueCodec.decode(text.slice(lineEnd + 1)) };
}

/** The messages between the shell and the port scripts of one session's frames. */
export class PageLink {
  private readonly frameIds = new Map<number, string>();
  private readonly receivers = new Map<number, Receiver>();
  /** Functions that join the pieces of long messages, by execution context. */
  private readonly joiners = new Map<number, (piece: string) => string | null>();
  private isWaitingForDocument = false;

  constructor(
    private readonly session: EngineSession,
    private readonly isPageRoot: boolean,
    private readonly owner: LinkOwner,
  ) {
    session.on('Runtime.executionContextCreated', ({ context }) => {
      this.frameIds.set(context.id, context.auxData.frameId);
    });
    session.on('Runtime.executionContextDestroyed', ({ executionContextId }) =>
      this.forget(executionContextId),
    );
    session.on('Runtime.executionContextsCleared', () => {
      this.frameIds.clear();
      this.receivers.clear();
      this.joiners.clear();
    });
    session.on('Runtime.consoleAPICalled', event => this.addReceiver(event));
    session.on('Runtime.bindingCalled', event => {
      if (event.name === owner.bindingName) this.receivePiece(event.payload, event.executionContextId);
    });
  }

  push(channel: string, args: Transferable[]): void {
    const { topReceiver } = this;
    if (topReceiver) this.deliver(topReceiver, 'push', channel, args);
  }

  /** The outermost frame's receiver: the others in its process listen through it. */
  private get topReceiver(): Receiver | undefined {
    return [...this.receivers].find(([contextId]) => this.isTop(contextId))?.[1];
  }

  private isTop(contextId: number): boolean {
    return this.frameIds.get(contextId) === this.session.target.id;
  }

  /**
   * While a frame waits for its next document, the engine holds back messages to the old one, which still runs. They
   * go through the window's page then.
   */
  setWaitingForDocument(isWaitingForDocument: boolean): void {
    if (isWaitingForDocument === this.isWaitingForDocument) return;
    this.isWaitingForDocument = isWaitingForDocument;
    if (!isWaitingForDocument) return;
    for (const texts of this.topReceiver?.unconfirmedMessages.values() ?? []) this.sendThroughHostPage(texts);
  }

  private forget(contextId: number): void {
    this.frameIds.delete(contextId);
    this.receivers.delete(contextId);
    this.joiners.delete(contextId);
  }

  private addReceiver({ args, executionContextId }: Protocol.Runtime.ConsoleAPICalledEvent): void {
    if (args[0]?.value !== this.owner.secret || !args[1]?.objectId) return;
    const receiver: Receiver = {
      objectId: args[1].objectId,
      lastNumber: 0,
      unconfirmedMessages: new Map(),
      waitingPieces: [],
      untakenPieceCount: 0,
    };
    this.receivers.set(executionContextId, receiver);
    // Clearing the console releases the objects that were printed there. In an object group of its own the function
    // stays.
    const params = { objectId: receiver.objectId, functionDeclaration: 'function () { return this; }' };
    this.session
      .send('Runtime.callFunctionOn', { ...params, objectGroup: 'port' })
      .then(({ result }) => {
        receiver.objectId = result.objectId!;
      })
      .catch(() => {});
  }

  /** `name` is the channel of a push or the key of the answered message. */
  private deliver(receiver: Receiver, kind: DeliveryKind, name: string, value: Transferable): void {
    const messageNumber = receiver.lastNumber + 1;
    const texts = valueCodec.encode([messageNumber, kind, name, value]);
    receiver.lastNumber = messageNumber;
    receiver.unconfirmedMessages.set(messageNumber, texts);
    if (this.isWaitingForDocument && receiver === this.topReceiver) this.sendThroughHostPage(texts);
    const pieces = textPieces.cut(texts);
    pieces.forEach((piece, index) => {
      receiver.waitingPieces.push({
        piece,
        endedMessageNumber: index === pieces.length - 1 ? messageNumber : undefined,
      });
    });
    this.sendWaitingPieces(receiver);
  }

  /** Sends a long message a few pieces at a time, so that other pages' messages get through in between. */
  private sendWaitingPieces(receiver: Receiver): void {
    while (receiver.waitingPieces.length > 0 && receiver.untakenPieceCount < PIECES_AT_ONCE) {
      const { piece, endedMessageNumber } = receiver.waitingPieces.shift()!;
      const hasMorePieces = endedMessageNumber === undefined;
      if (hasMorePieces) receiver.untakenPieceCount += 1;
      const onTaken = () => {
        if (hasMorePieces) receiver.untakenPieceCount -= 1;
        else receiver.unconfirmedMessages.delete(endedMessageNumber);
        this.sendWaitingPieces(receiver);
      };
      // The call fails only when the document has gone, and its messages with it.
      this.sendPiece(receiver, piece).then(onTaken, onTaken);
    }
  }

  private sendPiece(receiver: Receiver, piece: string): Promise<unknown> {
    return this.session.send('Runtime.callFunctionOn', {
      objectId: receiver.objectId,
      functionDeclaration: 'function (piece) { this(piece); }',
      arguments: [{ value: piece }],
      silent: true,
    });
  }

  private sendThroughHostPage(texts: string[]): void {
    this.owner.sendThroughHostPage({ secret: this.owner.secret, text: texts.join('') });
  }

  private createJoiner(contextId: number) {
    const getMaxLength = () => this.owner.getMaxMessageLength(this.frameIds.get(contextId) ?? '');
    return textPieces.makeJoiner(new GrowingText(getMaxLength));
  }

  private receivePiece(piece: string, contextId: number): void {
    const join = this.joiners.get(contextId) ?? this.createJoiner(contextId);
    this.joiners.set(contextId, join);
    const text = join(piece);
    const receiver = this.receivers.get(contextId);
    if (text !== null) this.receiveMessage(text, contextId);
    // The page waits for this before it sends more of a long message.
    else if (receiver) this.sendPiece(receiver, PIECE_TAKEN).catch(() => {});
  }

  private receiveMessage(text: string, contextId: number): void {
    const { kind, key, channel, values } = readMessage(text);
    const isMainFrame = this.isPageRoot && this.isTop(contextId);
    if (kind === 'news') {
      // A nested frame may be a stranger's, and could move the window in the name of the page around it.
      if (isMainFrame || values.is === 'bridge-error') this.owner.onNews(values);
      return;
    }
    const frame = { isMainFrame, url: this.owner.urlOfFrame(this.frameIds.get(contextId) ?? '') };
    const answer = (outcome: 'answer' | 'failure', value: Transferable) => {
      const receiver = this.receivers.get(contextId);
      if (receiver) this.deliver(receiver, outcome, key, value);
    };
    const replyReceiver = this.topReceiver;
    const reply = (replyChannel: string, replyValues: Transferable[]) => {
      if (replyReceiver) this.deliver(replyReceiver, 'push', replyChannel, replyValues);
    };
    this.owner.onMessage({ kind, key, channel, args: values, frame, answer, reply });
  }
}
