import { logDroppedSignal } from '../base/log/dropped-signals';
import { SocketServiceLog } from '../base/log/logger';
import { SOCKET_CHANNEL } from '../vocabulary';
import type { Connection } from './connection-settings';
import { msgListStructure } from './frames';
import type { MessageVersions } from './message-version';
import { FRAME, type ServerFrame } from './protocol';

const deliveryOptions = { channel: SOCKET_CHANNEL.NORMAL };

/** A live connection that has brought no answer to a pull by then will bring none. */
const ANSWER_LIMIT_MS = 5000;

/** A request for messages that the server hasn't answered yet. */
interface Pull {
  sentAt: number;
  /** The version that was sent. An answer over HTTP may raise `msgVer` before this request is answered. */
  version: number;
  /** Newer messages have come up since the request. */
  shouldPullAgain: boolean;
  /**
   * Messages that were pushed since the request. They are held back, and come again with the next pull. Delivered at
   * once, they would reach pages before older messages. The version would skip the older ones, so they would be lost if
   * the connection broke.
   */
  earlyFrames: ServerFrame[];
}

/** Whether a later pull brings a pushed frame once more. Without a later version it may not be in the stream. */
const comesAgain = (frame: ServerFrame, version: number) => Number(frame.cur_ver_id) > version;

/**
 * The messages of a class. With each pull the client sends its place in their stream, the version, and gets all later
 * messages and the next version. So messages that were missed come with the next pull.
 */
export class NormalChannel {
  msgVer = 0;
  private pull: Pull | undefined;
  /** False after a pull got no answer in time: some servers send none. True again with the next socket. */
  private isAnswerExpected = true;
  /** The text of the last answer. A repeated copy of it must not count as the answer to a later pull. */
  private lastAnswerText = '';
  /**
   * Whether the next pull must bring messages, because newer ones were pushed. An empty answer can then only be a copy.
   */
  private areMessagesExpected = false;

  constructor(
    private readonly connection: Connection,
    private readonly versions: MessageVersions,
    private readonly steadyNow: () => number,
  ) {}

  /** Reads the version that is stored for the current data centre. */
  readVersion(): void {
    this.msgVer = this.versions.getMsgVerID(this.connection.settings.idcTag);
    SocketServiceLog.info('msgVer Init:', this.msgVer);
  }

  /** Starts again on a new socket, where no pull is open. */
  startAnew(): void {
    const { earlyFrames = [], version = 0 } = this.pull ?? {};
    this.isAnswerExpected = true;
    this.pull = undefined;
    this.areMessagesExpected = false;
    this.socketPull();
    this.pull!.earlyFrames.push(...earlyFrames.filter(frame => !comesAgain(frame, version)));
  }

  /** Asks for new messages. Only one pull is open at a time; if one is, the next follows its answer. */
  socketPull(): void {
    if (this.awaitedPull) {
      this.awaitedPull.shouldPullAgain = true;
      return;
    }
    this.pull = { sentAt: this.steadyNow(), version: this.msgVer, shouldPullAgain: false, earlyFrames: [] };
    this.connection.sendSocket({ sig_no: FRAME.PULLMESSAGE, data: { cur_ver_id: this.msgVer } });
  }

  /** The answer to a pull, and its text. */
  onPulled(frame: ServerFrame, text: string): void {
    if (this.isRepeated(frame, text)) {
      for (const signal of msgListStructure(frame.msg_list))
        logDroppedSignal('NormalChannel', signal, 'repeated');
      return;
    }
    this.lastAnswerText = text;
    const { version = this.msgVer, shouldPullAgain = false, earlyFrames = [] } = this.pull ?? {};
    this.pull = undefined;
    this.storeVersion(frame.cur_ver_id);
    this.areMessagesExpected = earlyFrames.some(({ cur_ver_id }) => Number(cur_ver_id) > this.msgVer);
    // If the server has more messages but sends no new version, don't pull again: that would go on for ever.
    if (shouldPullAgain || (frame.has_more && this.msgVer !== version)) {
      SocketServiceLog.info('filterMsgType: 50003 hasMore is ', frame.has_more);
      this.socketPull();
    }
    this.deliver(frame);
    for (const earlyFrame of earlyFrames) {
      if (comesAgain(earlyFrame, version)) continue;
      if (frame.has_more && this.awaitedPull) this.awaitedPull.earlyFrames.push(earlyFrame);
      else this.deliver(earlyFrame);
    }
  }

  /** Whether this is a copy of the last answer. */
  private isRepeated({ msg_list }: ServerFrame, text: string): boolean {
    const hasMessages = Array.isArray(msg_list) && msg_list.length > 0;
    return text === this.lastAnswerText && (hasMessages || this.areMessagesExpected);
  }

  onPushed(frame: ServerFrame): void {
    if (this.awaitedPull) {
      this.awaitedPull.shouldPullAgain = true;
      this.awaitedPull.earlyFrames.push(frame);
      return;
    }
    // While a pull is unanswered, older messages may be missing. The version must stay, so that they come later.
    if (!this.pull) this.storeVersion(frame.cur_ver_id);
    this.deliver(frame);
  }

  giveUpOverduePull(): void {
    const { awaitedPull } = this;
    if (!awaitedPull || this.steadyNow() - awaitedPull.sentAt < ANSWER_LIMIT_MS) return;
    SocketServiceLog.info('5信道拉取无应答');
    this.isAnswerExpected = false;
    this.areMessagesExpected = false;
    this.socketPull();
    for (const frame of awaitedPull.earlyFrames) this.deliver(frame);
  }

  private get awaitedPull(): Pull | undefined {
    return this.isAnswerExpected ? this.pull : undefined;
  }

  /** Fetches the messages over HTTP. Resolves to whether the service has answered. */
  async startAjaxPull(): Promise<boolean> {
    SocketServiceLog.info('startAjaxPull start');
    return this.ajaxPull(this.versions.getMsgVerID(this.connection.settings.idcTag));
  }

  /** Repeats the request until the service has no more messages. Never fails. */
  private async ajaxPull(version: number): Promise<boolean> {
    const { settings } = this.connection;
    const oldVersion = this.msgVer;
    const answer = await this.requestMessages(version);
    if (!answer?.sig_no) {
      SocketServiceLog.info('ajaxPullResult no result ');
      return answer !== undefined;
    }
    // Ignore the answer if a socket was faster: it has brought these messages, and the version must not go back. Ignore
    // it also if the class has ended meanwhile: the messages would reach nobody, so they must come again at the next
    // entry.
    if (this.connection.isEnded || settings !== this.connection.settings || oldVersion !== this.msgVer)
      return true;
    this.storeVersion(answer.cur_ver_id);
    if (answer.msg_list) this.deliver(answer);
    if (answer.has_more && this.msgVer !== oldVersion) await this.ajaxPull(this.msgVer);
    return true;
  }

  private async requestMessages(version: number): Promise<ServerFrame | undefined> {
    const { messageUrl, scsUrl, connSign } = this.connection.settings;
    const url = messageUrl || scsUrl;
    const body = `secsign=${connSign}&cur_ver_id=${version}`;
    SocketServiceLog.info('ajaxPull', url, body);
    try {
      return (await this.connection.post(url, body)) as ServerFrame;
    } catch (error) {
      SocketServiceLog.error('短链接拉取失败(5信道): ', (error as Error).message);
      // A response that can't be parsed counts as an answer, because it has told the service's time.
      return error instanceof SyntaxError ? ({} as ServerFrame) : undefined;
    }
  }

  saveToRegistry(): void {
    this.versions.save2Reg(this.connection.settings.idcTag, this.msgVer);
  }

  private storeVersion(version: unknown): void {
    const newVersion = Number(version);
    if (!(newVersion > 0)) return;
    this.msgVer = newVersion;
    this.versions.cacheMsgVerID(this.connection.settings.idcTag, newVersion);
  }

  private deliver({ msg_list }: ServerFrame): void {
    const signals = msgListStructure(msg_list);
    this.connection.listeners.onMsg(signals, deliveryOptions);
    this.connection.listeners.onSignalReceived(signals, deliveryOptions);
  }
}
