/**
 * The states of a class's connection, as the log names them.
 *
 *    waiting ──► connecting ──► open
 *       ▲             │          │
 *       └─────────────┴──────────┘ an error, silence, a closed socket, other servers
 *
 * When a room's page reloads, the class connects again, even if its socket is open. `disconnect` and an expired signature
 * lead from every state to "ended".
 */
import { inBackground } from '../base/log/background';
import { SocketServiceLog } from '../base/log/logger';
import { createSteadyClock, Timer } from './clock';
import {
  type Connection,
  type ConnectionListeners,
  type ConnectionParameters,
  type ConnectionServices,
  type ConnectionSettings,
  readSettings,
} from './connection-settings';
import { formatMsg } from './frames';
import { MessageVersions } from './message-version';
import { NormalChannel } from './normal-channel';
import { NoteChannel } from './note-channel';
import {
  ConnectStatus,
  ConnectType,
  DEFAULT_SETTING,
  DisConnectType,
  FAILSTATE,
  FRAME,
  type LongConnSign,
  PING_MESSAGE,
  RECEIVEMSG,
  ReConnectType,
  type ServerFrame,
  WSProtocol,
} from './protocol';
import { Recovery } from './recovery';
import { ServerSwitch } from './server-switch';
import { WebSocketClient } from './web-socket-client';

const NO_LISTENERS: ConnectionListeners = {
  onConnectSuccess() {},
  onConnectFail() {},
  onConnectClose() {},
  onError() {},
  onOutage() {},
  onAlive() {},
  onMsg() {},
  onSignalReceived() {},
};

/** Every so many failures, the plain address is tried again and the messages are fetched over HTTP. */
const FAILURES_PER_ROUND = 3;
const OPENING_LIMIT_MS = 10_000;
const ANSWER_LIMIT_MS = 10_000;

type State =
  /** Waits for the first `connect`, later for the next attempt. Meanwhile the last socket may still bring signals. */
  | {
      name: 'waiting';
      failureCount: number;
      /** The servers to which the class has moved, taken up by the next attempt. */
      nextSign?: LongConnSign;
    }
  | { name: 'connecting'; failureCount: number; type: ConnectType | undefined }
  /** The failures count until the socket has brought something: some networks let it open, and then nothing through. */
  | { name: 'open'; failureCount: number }
  | { name: 'ended' };

/**
 * The long connection of one class. It keeps its socket alive, opens another when that fails, for as long as the class
 * lasts, and follows the class to other servers. Once disconnected it stays so; owners build a new one.
 */
export class SocketService implements Connection {
  /** When each step last happened, on the computer's clock. */
  readonly context: Record<string, number> = {};
  listeners: ConnectionListeners;
  settings: ConnectionSettings;

  private state: State = { name: 'waiting', failureCount: 0 };
  /**
   * The timer of the current state: the timeout of an attempt, the wait for the next one, or the next check of an open
   * socket.
   */
  private readonly timer: Timer;
  private socketClient: WebSocketClient | undefined;
  private sendTime = 0;
  private receiveTime = 0;
  private pullTime = 0;
  private fetchTime = 0;
  /** The latest time that the class's servers have told, by their own clock. */
  private serverTime = 0;

  private readonly frameHandlers = new Map<unknown, (frame: ServerFrame, text: string) => void>([
    [FRAME.PUSHMESSAGE, () => this.socketPull()],
    [FRAME.MESSAGE, (frame, text) => this.normalChannel.onPulled(frame, text)],
    [FRAME.SERVERPUSH, frame => this.normalChannel.onPushed(frame)],
    [FRAME.SERVESTATE, ({ err_no }) => err_no && this.reconnect(ReConnectType.SERVER_ERROR)],
    [FRAME.COMPENSTATEMESSAGE, frame => this.onNote(frame)],
    [FRAME.COMPENSTATEDATAMESSAGE, frame => this.noteChannel.onRemedy60004Message(frame)],
  ]);
  private readonly steadyNow: () => number;
  private readonly serverSwitch: ServerSwitch;
  private readonly versions: MessageVersions;
  private readonly normalChannel: NormalChannel;
  private readonly noteChannel: NoteChannel;
  private readonly recovery: Recovery;

  constructor(
    private readonly parameters: ConnectionParameters,
    listeners: Partial<ConnectionListeners>,
    private readonly services: ConnectionServices,
  ) {
    const { scsConfig, connectID, regCacheID, uid, lessonId } = parameters;
    const { clock, counters } = services;
    this.listeners = { ...NO_LISTENERS, ...listeners };
    this.settings = readSettings(scsConfig.longConnSign);
    this.steadyNow = createSteadyClock(clock);
    this.timer = new Timer(clock);
    this.versions = new MessageVersions(connectID, services, regCacheID);
    this.normalChannel = new NormalChannel(this, this.versions, this.steadyNow);
    this.noteChannel = new NoteChannel(this, scsConfig.lcsChannelId, clock, this.steadyNow, counters);
    const identity = { streamid: scsConfig.lcsChannelId, from_uid: uid };
    this.recovery = new Recovery(this, this.noteChannel, identity, clock, this.steadyNow);
    const onMoved = (sign: LongConnSign) => this.moveTo(sign);
    this.serverSwitch = new ServerSwitch(this, parameters, clock, () => this.isDown, onMoved);
    this.normalChannel.readVersion();
    this.recordTime('createTime');
    counters.bootstrap(String(uid ?? ''), String(lessonId ?? ''));
  }

  private enter(state: State, ...reasons: unknown[]): void {
    SocketServiceLog.info(`${this.state.name} → ${state.name}:`, ...reasons);
    this.state = state;
    this.timer.stop();
  }

  get isEnded(): boolean {
    return this.state.name === 'ended';
  }

  get enableAjax(): boolean {
    return this.socketFailures > 0;
  }

  /** The number of failures since a socket has brought something. */
  private get socketFailures(): number {
    return 'failureCount' in this.state ? this.state.failureCount : 0;
  }

  /** Returns once the attempt has begun. */
  async connect(type?: ConnectType): Promise<void> {
    if (this.isEnded) return;
    const { enableAjax, socketFailures: failureCount } = this;
    this.applyNextSign();
    const attemptText = `connect: type: ${type} enableAjax: ${enableAjax} socketFailures: ${failureCount}`;
    this.enter({ name: 'connecting', failureCount, type }, attemptText);
    this.recordTime('connectTime');
    this.sendTime = this.receiveTime = this.pullTime = this.steadyNow();
    this.dropSocket();
    const client = new WebSocketClient(this.settings);
    client.onConnected = () => this.onConnected();
    client.onScsData = event => this.onScsData(event);
    client.onClose = () => this.onClose();
    client.onScsError = code => this.onScsError(code);
    this.socketClient = client;
    try {
      client.connect(failureCount % FAILURES_PER_ROUND === 0 ? WSProtocol.WS : WSProtocol.WSS);
      // For a server that accepts the connection and then doesn't answer: the regular checks begin with an open socket.
      this.awaitOpening(this.extensionCount);
    } catch (error) {
      SocketServiceLog.error('connect error:', (error as Error).message);
      // One of the two addresses may be missing; without any there's nothing to try.
      if (this.settings.scsUrl) this.reconnect(ReConnectType.ERROR);
      else this.enter({ name: 'waiting', failureCount }, 'no server is named');
    }
  }

  /**
   * How often a server gets another 10 seconds, to open a socket and then to send something over it. When it has
   * restarted, all students of its classes queue up for both. If they left before their turn and queued up anew, it would
   * be busy for ever with sockets that nobody waits for.
   */
  private get extensionCount(): number {
    return Math.min(this.socketFailures, 2);
  }

  private awaitOpening(extensionCount: number): void {
    this.timer.start(OPENING_LIMIT_MS, () => {
      if (extensionCount === 0) return this.onScsError();
      this.fetchMessages();
      this.awaitOpening(extensionCount - 1);
    });
  }

  reconnect(type: ReConnectType): void {
    if (this.state.name === 'waiting' || this.isEnded) return;
    const failureCount = this.socketFailures + 1;
    this.enter(
      { name: 'waiting', failureCount },
      '长链接发起重连: type:',
      type,
      'socketFailures:',
      failureCount,
    );
    this.timer.start(DEFAULT_SETTING.RECONNECT_INTERVAL, () => void this.connect(ConnectType.RECON));
    this.services.counters.reConnect(type);
    this.listeners.onOutage();
    this.serverSwitch.stop();
    this.recordTime('noteAjaxTime');
    if (this.parameters.enableChannel6) this.noteChannel.startNoteAjaxPull();
    if (failureCount % FAILURES_PER_ROUND === 0) this.fetchMessages();
  }

  /**
   * Fetches the messages over HTTP. Also notices that the signature has expired, as when the computer has slept for long.
   * No server lets the student in then.
   */
  private fetchMessages(): void {
    SocketServiceLog.info('调用一次短链接补偿(5信道)');
    inBackground('checkSign', this.fetchMessagesAndCheckSign());
  }

  /** Ends the connection for good. */
  disconnect(type: DisConnectType | string): void {
    // Comes first: a connection that has ended with its signature still has to send its counts when the class stops.
    this.services.counters.disConnect(type);
    if (this.isEnded) return;
    this.enter({ name: 'ended' }, '长连接主动断开，原因：', type);
    this.recovery.finish();
    this.noteChannel.end();
    this.serverSwitch.stop();
    this.recordTime('disconnectTime');
    // Answers may still be on their way, and the next class may begin before they are here.
    this.listeners = NO_LISTENERS;
    this.dropSocket();
    if (this.parameters.needSave2Reg) this.normalChannel.saveToRegistry();
  }

  async startRecoverLogic(): Promise<void> {
    if (this.parameters.enableChannel6) await this.recovery.startRecoverLogic();
  }

  sendSocket(frame: string | object): void {
    this.sendTime = this.steadyNow();
    if (this.socketClient?.readyState === ConnectStatus.OPEN) this.socketClient.sendMessage(frame);
    else SocketServiceLog.info('sendSocket fail ', frame, 'readyState:', this.socketClient?.readyState);
  }

  async post(url: string, body: string, headers?: Record<string, string>): Promise<unknown> {
    const options = { method: 'POST', body, headers, timeout: ANSWER_LIMIT_MS };
    const response = await this.services.request(url, options);
    this.serverTime = Date.parse(response.headers.date ?? '') || this.services.clock.serverNow();
    const answer = await response.json();
    this.listeners.onAlive();
    return answer;
  }

  /** The socket has closed, and the next check will say so. */
  private get isDown(): boolean {
    return Boolean(this.socketClient && this.socketClient.readyState > ConnectStatus.OPEN);
  }

  // --- what the socket tells

  /** Also called in the state "waiting": a socket that was given up may still open before the next attempt. */
  private onConnected(): void {
    this.services.counters.conSuccess(this.attemptType);
    this.enter({ name: 'open', failureCount: this.socketFailures }, 'onConnectSuccess', this.context);
    this.recordTime('connectSuccessTime');
    this.listeners.onConnectSuccess();
    this.receiveTime = this.pullTime = this.steadyNow();
    this.normalChannel.startAnew();
    if (this.parameters.enableChannel6) this.noteChannel.noteSocketPull(true);
    // Some servers answer nothing else, and the connection counts as back only when the socket has brought something.
    this.sendSocket(PING_MESSAGE);
    this.scheduleCheck();
    this.recordTime('stopReconnectTime');
    if (this.parameters.enableAts ?? true) {
      SocketServiceLog.info('启动 ats 查询定时器');
      this.serverSwitch.start();
    }
  }

  /** The kind of the current attempt, for the counters. Undefined when no attempt is under way. */
  private get attemptType(): ConnectType | undefined {
    return this.state.name === 'connecting' ? this.state.type : undefined;
  }

  private onScsData(event: { data: string }): void {
    const frame = formatMsg(event);
    const kind = typeof frame === 'string' ? frame : frame.sig_no;
    if (RECEIVEMSG.has(kind)) this.onSignOfLife();
    else SocketServiceLog.info('onMessageListener ', event.data);
    if (typeof frame !== 'string') this.frameHandlers.get(frame.sig_no)?.(frame, event.data);
  }

  private onSignOfLife(): void {
    this.receiveTime = this.steadyNow();
    this.listeners.onAlive();
    if (this.state.name !== 'open') return;
    this.state.failureCount = 0;
    this.noteChannel.stopNoteAjaxPull();
  }

  private onNote(frame: ServerFrame): void {
    this.recovery.onNote(frame);
    this.noteChannel.onRemedy60005Message(frame);
  }

  /** Only reports that the socket has closed. The next check, within a second, arranges the reconnection. */
  private onClose(): void {
    this.recordTime('closeTime');
    this.listeners.onConnectClose();
  }

  private onScsError(code?: string): void {
    this.services.counters.conError(this.attemptType);
    this.recordTime('errorTime');
    this.listeners.onError();
    this.reconnect(code === 'ENOTFOUND' ? ReConnectType.ENOTFOUND : ReConnectType.ERROR);
  }

  // --- the checks of each second

  private scheduleCheck(): void {
    this.timer.start(DEFAULT_SETTING.LOOP_INTERVAL, () => {
      this.scheduleCheck();
      this.check();
    });
  }

  private check(): void {
    const fault = this.findFault();
    if (fault) {
      this.reconnect(fault);
      return;
    }
    const { settings } = this;
    const { enableChannel6 } = this.parameters;
    const now = this.steadyNow();
    const pingInterval = enableChannel6
      ? Math.min(settings.pingInterval, settings.notePingInterval)
      : settings.pingInterval;
    if (now - this.sendTime >= pingInterval) this.sendSocket(PING_MESSAGE);
    this.normalChannel.giveUpOverduePull();
    if (now - this.pullTime >= settings.ackSyncInterval) this.socketPull();
    if (enableChannel6) this.noteChannel.checkAckNoteSync();
    const isSilent = this.enableAjax && now - this.receiveTime >= ANSWER_LIMIT_MS;
    if ((isSilent || this.isSignExpired) && now - this.fetchTime >= ANSWER_LIMIT_MS) {
      this.fetchTime = now;
      this.fetchMessages();
    }
  }

  /** Returns why a new socket is needed: this one is closed, belongs to another network, or has been silent too long. */
  private findFault(): ReConnectType | undefined {
    if (this.isDown || this.socketClient?.hasNetworkChanged) return ReConnectType.PING5;
    const { enableChannel6, enablePongCheck = true } = this.parameters;
    const now = this.steadyNow();
    const silenceMs = now - this.receiveTime - this.extensionCount * OPENING_LIMIT_MS;
    const isMessageChannelDead = silenceMs >= this.settings.checkInterval;
    const isNoteChannelDead = Boolean(
      enableChannel6 && enablePongCheck && silenceMs >= this.settings.notePongTimeout,
    );
    if (!isMessageChannelDead && !isNoteChannelDead) return undefined;
    const channel = isMessageChannelDead ? 5 : 6;
    SocketServiceLog.info(`${channel}信道 - pong timeout : now=${now} receiveTime=${this.receiveTime}`);
    SocketServiceLog.info(`连接有效性检测标记断开 #5=${isMessageChannelDead} #6=${isNoteChannelDead}`);
    return ReConnectType.PONG;
  }

  private get isSignExpired(): boolean {
    return this.services.clock.serverNow() > this.settings.signAvailableTime;
  }

  /**
   * Ends the connection if its signature has really expired. The service's time is derived from the computer's clock,
   * which may have been changed, and from the last host that has answered, which may be any. So the class's servers are
   * asked for the time first.
   */
  private async fetchMessagesAndCheckSign(): Promise<void> {
    const hasAnswered = await this.normalChannel.startAjaxPull();
    if (!hasAnswered || this.serverTime <= this.settings.signAvailableTime || this.isEnded) return;
    SocketServiceLog.info('checkSign 签名过期');
    this.listeners.onConnectFail(FAILSTATE.SIGN);
    this.disconnect(DisConnectType.SIGN);
  }

  private socketPull(): void {
    this.pullTime = this.steadyNow();
    this.normalChannel.socketPull();
  }

  // --- moving to other servers

  /** The old servers keep bringing signals until the next attempt goes to the new ones. */
  private moveTo(nextSign: LongConnSign): void {
    this.reconnect(ReConnectType.ATS);
    if (this.state.name === 'waiting') this.state.nextSign = nextSign;
  }

  private applyNextSign(): void {
    if (this.state.name !== 'waiting' || !this.state.nextSign) return;
    this.settings = readSettings(this.state.nextSign, this.settings);
    this.normalChannel.readVersion();
  }

  private dropSocket(): void {
    const oldClient = this.socketClient;
    if (!oldClient) return;
    oldClient.onConnected = oldClient.onClose = oldClient.onScsData = oldClient.onScsError = () => {};
    oldClient.disConnect();
    this.socketClient = undefined;
  }

  private recordTime(step: string): void {
    this.context[step] = this.services.clock.now();
  }
}
