import { randomUUID } from 'node:crypto';
import { ANSWER_ADDRESS } from '../engine/reserved-addresses';
import type { EngineSession } from '../engine/session';
import { withLastingListeners } from '../in-page/lasting-listeners';
import {
  LAST_WORD_PREFIX,
  type LastWord,
  makePageScript,
  makePortConfig,
  type PageNews,
} from '../in-page/port-script';
import { valueCodec } from '../messages/value-codec';
import { addressMap } from '../network/address-map';
import { inBackground } from '../tools/in-background';
import type { BridgeScript, MessageEvent, Transferable } from '../types';
import type { PageSurroundings, ShellPage } from './page';
import { type LinkOwner, PageLink, type PageMessage, readMessage } from './page-link';

const BINDING_NAME = 'velmoraCarry';
const STRANGERS_MAX_LENGTH = 1024 * 1024;

/** The shell's end of the port that a page's scripts talk through. */
export class ShellPort implements LinkOwner {
  readonly bindingName = BINDING_NAME;
  readonly secret: string = randomUUID();
  private link: PageLink | null = null;
  /** Keys of messages that documents have sent while they were being left. Each message may arrive twice. */
  private readonly lastWords = new Set<string>();

  constructor(
    private readonly page: ShellPage,
    private readonly bridge: BridgeScript | undefined,
    private readonly surroundings: PageSurroundings,
  ) {}

  /** Puts the port into the page itself, before its first script runs. */
  async openRoot(session: EngineSession): Promise<void> {
    this.link = new PageLink(session, true, this);
    await this.open(session);
  }

  /** The same for a nested frame with a process of its own; nothing where the bridge stays out of nested frames. */
  async openNested(session: EngineSession): Promise<void> {
    if (!this.bridge?.runsInNestedFrames) return;
    new PageLink(session, false, this);
    await this.open(session);
  }

  private async open(session: EngineSession): Promise<void> {
    const { bridge, page } = this;
    const config = makePortConfig({
      bindingName: BINDING_NAME,
      secret: this.secret,
      blockingAddress: ANSWER_ADDRESS,
      pageId: page.id,
      windowId: page.window?.id ?? 0,
      bridgeName: bridge?.name ?? '',
      runsInNestedFrames: bridge?.runsInNestedFrames ?? false,
      asksForStartValues: bridge?.getStartValues !== undefined,
    });
    await Promise.all([
      // Else a policy could stop the port's blocking requests. The engine applies this to all pages of the same host in the
      // window, so it must not differ from page to page.
      session.send('Page.setBypassCSP', { enabled: !this.surroundings.obeyPolicies }),
      session.send('Runtime.addBinding', { name: BINDING_NAME }),
      session.send('Page.addScriptToEvaluateOnNewDocument', {
        source: withLastingListeners(makePageScript(config, bridge?.source ?? '')),
      }),
    ]);
  }

  urlOfFrame(frameId: string): string {
    return addressMap.fromEngine(this.surroundings.frames.urlOf(frameId));
  }

  /** A stranger's page may call nothing. So it needs no long messages, which could fill the shell's memory. */
  getMaxMessageLength(frameId: string): number {
    return this.surroundings.isTrustedUrl(this.urlOfFrame(frameId))
      ? Number.POSITIVE_INFINITY
      : STRANGERS_MAX_LENGTH;
  }

  /**
   * Sends a message to the page if it is one of the client's own. A view may show a stranger's page by now, and the
   * messages contain data about the student.
   */
  push(channel: string, args: Transferable[]): void {
    const url = this.urlOfFrame(this.page.session?.target.id ?? '');
    // An empty page is allowed, too: only the client itself loads something into it.
    if (url === '' || this.surroundings.isTrustedUrl(url)) this.link?.push(channel, args);
  }

  setWaitingForDocument(isWaitingForDocument: boolean): void {
    this.link?.setWaitingForDocument(isWaitingForDocument);
  }

  sendThroughHostPage(message: unknown): void {
    inBackground(this.page.whenSeated().then(({ host }) => host.call('post', this.page.id, message)));
  }

  /**
   * Takes a message that a document has sent while it was being left, and that has come through the window's page.
   * The same message may also come through the engine.
   */
  receiveLastWord({ secret, text, isRootFrame }: LastWord, origin: string, rootFrameId: string): void {
    const url = addressMap.fromEngine(`${origin}/`);
    // A stranger's page may call nothing, and could fill the shell's memory with keys of any length.
    if (secret !== this.secret || !this.surroundings.isTrustedUrl(url)) return;
    const { kind, key, channel, values: args } = readMessage(text);
    // Nested frames know the secret, too, and could pass for the page around them.
    const isMainFrame = isRootFrame && this.surroundings.frames.hasShown(rootFrameId, origin);
    const frame = { isMainFrame, url };
    // The document has gone and can't receive an answer.
    this.onMessage({ kind, key, channel, args, frame, answer: () => {}, reply: () => {} });
  }

  onNews(news: PageNews): void {
    this.page.receiveNews(news);
  }

  onMessage(message: PageMessage): void {
    const { key, channel, args } = message;
    if (this.lastWords.has(key)) return;
    // Strangers may call nothing, and could fill the shell's memory with keys.
    if (key.startsWith(LAST_WORD_PREFIX) && this.surroundings.isTrustedUrl(message.frame.url))
      this.lastWords.add(key);
    const event = this.eventOf(message);
    if (message.kind === 'send') this.surroundings.messages.emit(event, channel, args);
    else if (message.kind === 'ask') this.answerRequest(message, event);
    else this.answerBlockingCall(message, event);
  }

  private eventOf({ frame, reply }: PageMessage): MessageEvent {
    return {
      page: this.page,
      window: this.page.window,
      frame,
      reply: (channel, ...values) => reply(channel, values),
    };
  }

  /** Answers a request. A result that is no promise is sent without delay. */
  private answerRequest({ channel, args, answer }: PageMessage, event: MessageEvent): void {
    const fail = (error: unknown) => answer('failure', messageOf(error));
    try {
      const value = this.surroundings.messages.request(event, channel, args);
      if (value instanceof Promise) value.then(result => answer('answer', result)).catch(fail);
      else answer('answer', value);
    } catch (error) {
      fail(error);
    }
  }

  private answerBlockingCall({ kind, key, channel, args }: PageMessage, event: MessageEvent): void {
    const { blockingAnswers, messages } = this.surroundings;
    try {
      const value =
        kind === 'start' ? this.bridge?.getStartValues?.() : messages.requestSync(event, channel, args);
      blockingAnswers.settle(key, { body: valueCodec.encode(value).join('') });
    } catch (error) {
      blockingAnswers.settle(key, { status: 500, body: messageOf(error) });
    }
  }
}

const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));
