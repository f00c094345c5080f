import { dropped } from '../base/log/dropped';
import { SocketServiceLog } from '../base/log/logger';
import { SOCKET_CHANNEL } from '../vocabulary';
import type { Line } from './connection';
import { msgListStructure } from './frames';
import type { MessageVersions } from './message-version';
import { FRAME, type ServerFrame } from './protocol';

const options = { channel: SOCKET_CHANNEL.NORMAL };

/** Milliseconds. A live line that has brought no answer to a pull by then will bring none. */
const ANSWER_LIMIT = 5000;

/** A question for messages that the server hasn't answered yet. */
interface Pull {
  at: number;
  /** More has come up since, so its answer isn't all. */
  isOvertaken: boolean;
  /**
   * Pushed since. Delivered at once they would lead pages from the newest message back to older ones, and move the place
   * in the stream past those: after a break nobody would ask for them.
   */
  early: ServerFrame[];
}

/**
 * The messages of a class. The client names its place in their stream, the version, and gets what came after it with
 * the version to name next; so whatever was missed comes with the next pull.
 */
export class NormalChannel {
  msgVer = 0;
  private pull: Pull | undefined;
  /** A server may leave pulls without an answer; until the line is a new one, nothing waits for them then. */
  private answersPulls = true;
  /** The last answer: a copy of it answers no other pull. */
  private answered = '';
  /** Something newer than the last answer was pushed before the pull: an empty answer can only be a copy. */
  private owesMessages = false;

  constructor(
    private readonly line: Line,
    private readonly versions: MessageVersions,
    private readonly time: () => number,
  ) {}

  /** Takes up the place that is stored for the data centre in force. */
  readVersion(): void {
    this.msgVer = this.versions.getMsgVerID(this.line.settings.idcTag);
    SocketServiceLog.info('msgVer Init:', this.msgVer);
  }

  /** On a new socket, which owes no answers. */
  startAnew(): void {
    this.answersPulls = true;
    this.pull = undefined;
    this.owesMessages = false;
    this.socketPull();
  }

  /** One question at a time: what comes up meanwhile is asked for after the answer. */
  socketPull(): void {
    if (this.awaited) {
      this.awaited.isOvertaken = true;
      return;
    }
    this.pull = { at: this.time(), isOvertaken: false, early: [] };
    this.line.sendSocket({ sig_no: FRAME.PULLMESSAGE, data: { cur_ver_id: this.msgVer } });
  }

  /** The answer to a pull. */
  onPulled(frame: ServerFrame): void {
    const answer = JSON.stringify(frame);
    const hasMessages = Array.isArray(frame.msg_list) && frame.msg_list.length > 0;
    if (answer === this.answered && (hasMessages || this.owesMessages)) {
      for (const signal of msgListStructure(frame.msg_list)) dropped('NormalChannel', signal, 'repeated');
      return;
    }
    this.answered = answer;
    const held = this.msgVer;
    const { isOvertaken = false, early = [] } = this.pull ?? {};
    this.pull = undefined;
    this.keepVersion(frame.cur_ver_id);
    this.owesMessages = early.some(({ cur_ver_id }) => Number(cur_ver_id) > this.msgVer);
    // A server that has more but names no new place would be asked the same for ever.
    if (isOvertaken || (frame.has_more && this.msgVer !== held)) {
      SocketServiceLog.info('filterMsgType: 50003 hasMore is ', frame.has_more);
      this.socketPull();
    }
    this.deliver(frame);
  }

  onPushed(frame: ServerFrame): void {
    if (this.awaited) {
      this.awaited.isOvertaken = true;
      this.awaited.early.push(frame);
      return;
    }
    if (!this.pull) this.keepVersion(frame.cur_ver_id);
    this.deliver(frame);
  }

  checkAnswer(): void {
    const { awaited } = this;
    if (!awaited || this.time() - awaited.at < ANSWER_LIMIT) return;
    SocketServiceLog.info('5信道拉取无应答');
    this.answersPulls = false;
    this.owesMessages = false;
    this.socketPull();
    for (const frame of awaited.early) this.deliver(frame);
  }

  private get awaited(): Pull | undefined {
    return this.answersPulls ? this.pull : undefined;
  }

  /** Whether the service has answered. */
  async startAjaxPull(): Promise<boolean> {
    SocketServiceLog.info('startAjaxPull start');
    return this.ajaxPull(this.versions.getMsgVerID(this.line.settings.idcTag));
  }

  /** Over HTTP, until nothing more waits. Never fails. */
  private async ajaxPull(version: number): Promise<boolean> {
    const { settings } = this.line;
    const held = this.msgVer;
    const answer = await this.ask(version);
    if (!answer?.sig_no) {
      SocketServiceLog.info('ajaxPullResult no result ');
      return answer !== undefined;
    }
    // The socket was faster: it has brought all of this, and the place in the stream must not go back. And when the
    // class has ended meanwhile, nobody gets these messages: they have to come again when the student does.
    if (this.line.isEnded || settings !== this.line.settings || held !== this.msgVer) return true;
    this.keepVersion(answer.cur_ver_id);
    if (answer.msg_list) this.deliver(answer);
    if (answer.has_more && this.msgVer !== held) await this.ajaxPull(this.msgVer);
    return true;
  }

  private async ask(version: number): Promise<ServerFrame | undefined> {
    const { messageUrl, scsUrl, connSign } = this.line.settings;
    const url = messageUrl || scsUrl;
    const body = `secsign=${connSign}&cur_ver_id=${version}`;
    SocketServiceLog.info('ajaxPull', url, body);
    try {
      return (await this.line.post(url, body)) as ServerFrame;
    } catch (error) {
      SocketServiceLog.error('短链接拉取失败(5信道): ', (error as Error).message);
      // One that can't be read is an answer, too: by it the service's clock is known.
      return error instanceof SyntaxError ? ({} as ServerFrame) : undefined;
    }
  }

  saveToRegistry(): void {
    this.versions.save2Reg(this.line.settings.idcTag, this.msgVer);
  }

  private keepVersion(version: unknown): void {
    const next = Number(version);
    if (!(next > 0)) return;
    this.msgVer = next;
    this.versions.cacheMsgVerID(this.line.settings.idcTag, next);
  }

  private deliver({ msg_list }: ServerFrame): void {
    const signals = msgListStructure(msg_list);
    this.line.listeners.onMsg(signals, options);
    this.line.listeners.onSignalReceived(signals, options);
  }
}
