import { inBackground } from '../base/log/background';
import { SocketServiceLog } from '../base/log/logger';
import { steadyTime, Timer } from './clock';
import {
  type ConnectionListeners,
  type ConnectionParameters,
  type ConnectionServices,
  type ConnectionSettings,
  type Line,
  readSettings,
} from './connection';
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
const ROUND = 3;
const OPENING_LIMIT = 10_000;
const ANSWER_LIMIT = 10_000;

/**
 * The long connection of one class. It keeps its socket alive, opens another when that fails, for as long as the class
 * lasts, and follows the class to other servers. Once disconnected it stays so; owners build a new one.
 */
export class SocketService implements Line {
  /** When each step last happened, on the computer's clock. */
  readonly context: Record<string, number> = {};
  listeners: ConnectionListeners;
  settings: ConnectionSettings;
  enableAjax = false;
  isEnded = false;

  private socketClient: WebSocketClient | undefined;
  private socketFailures = 0;
  private conType: ConnectType | undefined;
  /** The servers to which the class has moved, taken up by the next attempt. */
  private nextSign: LongConnSign | undefined;
  private sendTime = 0;
  private receiveTime = 0;
  private pullTime = 0;
  private signCheckTime = 0;

  private readonly frames = new Map<unknown, (frame: ServerFrame) => void>([
    [FRAME.PUSHMESSAGE, () => this.socketPull()],
    [FRAME.MESSAGE, frame => this.normal.onPulled(frame)],
    [FRAME.SERVERPUSH, frame => this.normal.onPushed(frame)],
    [FRAME.SERVESTATE, ({ err_no }) => err_no && this.reconnect(ReConnectType.SERVER_ERROR)],
    [FRAME.COMPENSTATEMESSAGE, frame => this.note.onRemedy60005Message(frame)],
    [FRAME.COMPENSTATEDATAMESSAGE, frame => this.note.onRemedy60004Message(frame)],
  ]);
  private readonly time: () => number;
  private readonly loop: Timer;
  private readonly reconnection: Timer;
  private readonly serverSwitch: ServerSwitch;
  private readonly versions: MessageVersions;
  private readonly normal: NormalChannel;
  private readonly note: NoteChannel;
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
    this.time = steadyTime(clock);
    this.loop = new Timer(clock);
    this.reconnection = new Timer(clock);
    this.versions = new MessageVersions(connectID, services, regCacheID);
    this.normal = new NormalChannel(this, this.versions, this.time);
    this.note = new NoteChannel(this, scsConfig.lcsChannelId, clock, this.time, counters);
    const who = { streamid: scsConfig.lcsChannelId, from_uid: uid };
    this.recovery = new Recovery(this, this.note, who, clock);
    const move = (sign: LongConnSign) => this.moveTo(sign);
    this.serverSwitch = new ServerSwitch(this, parameters, clock, () => this.isDown, move);
    this.normal.readVersion();
    this.mark('createTime');
    counters.bootstrap(String(uid ?? ''), String(lessonId ?? ''));
  }

  /** Returns once the attempt has begun. */
  async connect(type?: ConnectType): Promise<void> {
    if (this.isEnded) return;
    const { enableAjax, socketFailures } = this;
    SocketServiceLog.info(
      `connect: type: ${type} enableAjax: ${enableAjax} socketFailures: ${socketFailures}`,
    );
    this.mark('connectTime');
    this.takeUpMove();
    this.sendTime = this.receiveTime = this.pullTime = this.time();
    this.dropSocket();
    const client = new WebSocketClient(this.settings);
    client.onConnected = () => this.onConnected();
    client.onScsData = event => this.onScsData(event);
    client.onClose = () => this.onClose();
    client.onScsError = code => this.onScsError(code);
    this.socketClient = client;
    this.conType = type;
    try {
      client.connect(socketFailures % ROUND === 0 ? WSProtocol.WS : WSProtocol.WSS);
      // A server that takes the call and then says nothing. The checks begin when the socket is open.
      this.loop.start(OPENING_LIMIT, () => this.onScsError());
    } catch (error) {
      SocketServiceLog.error('connect error:', (error as Error).message);
      // One of the two addresses may be missing; without any there's nothing to try.
      if (this.settings.idcTag) this.reconnect(ReConnectType.ERROR);
    }
  }

  reconnect(type: ReConnectType): void {
    if (this.isEnded || this.reconnection.isRunning) return;
    this.socketFailures++;
    SocketServiceLog.info('长链接发起重连: type:', type, 'socketFailures:', this.socketFailures);
    this.services.counters.reConnect(type);
    this.listeners.onOutage();
    this.stopLoop();
    this.serverSwitch.stop();
    this.enableAjax = true;
    this.mark('noteAjaxTime');
    if (this.parameters.enableChannel6) this.note.startNoteAjaxPull();
    if (this.socketFailures % ROUND === 0) {
      SocketServiceLog.info('调用一次短链接补偿(5信道)');
      void this.normal.startAjaxPull();
    }
    this.reconnection.start(DEFAULT_SETTING.RECONNECT_INTERVAL, () => void this.connect(ConnectType.RECON));
  }

  /** Ends the connection for good. */
  disconnect(type: DisConnectType | string): void {
    SocketServiceLog.info('长连接主动断开，原因：', type);
    // Also for a connection that its signature has ended: the counts are sent when the class stops.
    this.services.counters.disConnect(type);
    if (this.isEnded) return;
    this.isEnded = true;
    this.reconnection.stop();
    this.stopLoop();
    this.note.stopNoteAjaxPull();
    this.serverSwitch.stop();
    this.mark('disconnectTime');
    this.enableAjax = false;
    // Answers may still be on their way, and the next class may begin before they are here.
    this.listeners = NO_LISTENERS;
    this.dropSocket();
    if (this.parameters.needSave2Reg) this.normal.saveToRegistry();
  }

  async startRecoverLogic(): Promise<void> {
    if (this.parameters.enableChannel6) await this.recovery.startRecoverLogic();
  }

  sendSocket(frame: string | object): void {
    this.sendTime = this.time();
    if (this.socketClient?.readyState === ConnectStatus.OPEN) this.socketClient.sendMessage(frame);
    else SocketServiceLog.info('sendSocket fail ', frame, 'readyState:', this.socketClient?.readyState);
  }

  async post(url: string, body: string, headers?: Record<string, string>): Promise<unknown> {
    const options = { method: 'POST', body, headers, timeout: ANSWER_LIMIT };
    const answer = await (await this.services.request(url, options)).json();
    this.listeners.onAlive();
    return answer;
  }

  private get isDown(): boolean {
    return Boolean(this.socketClient && this.socketClient.readyState > ConnectStatus.OPEN);
  }

  // --- what the socket tells

  private onConnected(): void {
    SocketServiceLog.info('onConnectSuccess', this.context);
    this.services.counters.conSuccess(this.conType);
    this.conType = undefined;
    this.mark('connectSuccessTime');
    this.socketFailures = 0;
    this.enableAjax = false;
    this.note.stopNoteAjaxPull();
    this.listeners.onAlive();
    this.listeners.onConnectSuccess();
    this.pullTime = this.time();
    this.normal.startAnew();
    if (this.parameters.enableChannel6) this.note.noteSocketPull(true);
    this.startLoop();
    this.reconnection.stop();
    this.mark('stopReconnectTime');
    if (this.parameters.enableAts ?? true) {
      SocketServiceLog.info('启动 ats 查询定时器');
      this.serverSwitch.start();
    }
  }

  private onScsData(event: { data: string }): void {
    const frame = formatMsg(event);
    const kind = typeof frame === 'string' ? frame : frame.sig_no;
    if (RECEIVEMSG.has(kind)) this.receiveTime = this.time();
    else SocketServiceLog.info('onMessageListener ', event.data);
    if (typeof frame !== 'string') this.frames.get(frame.sig_no)?.(frame);
  }

  /** The check loop opens another within a second. */
  private onClose(): void {
    this.mark('closeTime');
    this.listeners.onConnectClose();
  }

  private onScsError(code?: string): void {
    this.services.counters.conError(this.conType);
    this.conType = undefined;
    this.mark('errorTime');
    this.listeners.onError();
    this.reconnect(code === 'ENOTFOUND' ? ReConnectType.ENOTFOUND : ReConnectType.ERROR);
  }

  // --- the checks of each second

  private startLoop(): void {
    SocketServiceLog.debug('startLoop');
    this.loop.start(DEFAULT_SETTING.LOOP_INTERVAL, () => {
      this.startLoop();
      this.check();
    });
  }

  private stopLoop(): void {
    SocketServiceLog.debug('stopLoop');
    this.loop.stop();
  }

  private check(): void {
    const fault = this.faultOfLine();
    if (fault) {
      this.reconnect(fault);
      return;
    }
    const { settings } = this;
    const { enableChannel6 } = this.parameters;
    const now = this.time();
    const pingInterval = enableChannel6
      ? Math.min(settings.pingInterval, settings.notePingInterval)
      : settings.pingInterval;
    if (now - this.sendTime >= pingInterval) this.sendSocket(PING_MESSAGE);
    this.normal.checkAnswer();
    if (now - this.pullTime >= settings.ackSyncInterval) this.socketPull();
    if (enableChannel6) this.note.checkAckNoteSync();
    if (this.isSignExpired && now - this.signCheckTime >= ANSWER_LIMIT) {
      this.signCheckTime = now;
      inBackground('checkSign', this.checkSign());
    }
  }

  /** Closed, left behind in another network, or without a sign of life for too long. */
  private faultOfLine(): ReConnectType | undefined {
    if (this.isDown || this.socketClient?.isLeftBehind) return ReConnectType.PING5;
    const { enableChannel6, enablePongCheck = true } = this.parameters;
    const now = this.time();
    const silence = now - this.receiveTime;
    const isDead5 = silence >= this.settings.checkInterval;
    const isDead6 = Boolean(enableChannel6 && enablePongCheck && silence >= this.settings.notePongTimeout);
    if (!isDead5 && !isDead6) return undefined;
    const channel = isDead5 ? 5 : 6;
    SocketServiceLog.info(`${channel}信道 - pong timeout : now=${now} receiveTime=${this.receiveTime}`);
    SocketServiceLog.info(`连接有效性检测标记断开 #5=${isDead5} #6=${isDead6}`);
    return ReConnectType.PONG;
  }

  private get isSignExpired(): boolean {
    return this.services.clock.serverNow() > this.settings.signAvailableTime;
  }

  /**
   * The computer's clock may have been set while our idea of the service's clock stands on it; any answer of the
   * service puts that right. Only then is the signature given up, and the class's signals with it.
   */
  private async checkSign(): Promise<void> {
    const hasAnswered = await this.normal.startAjaxPull();
    if (!hasAnswered || !this.isSignExpired || this.isEnded) return;
    SocketServiceLog.info('checkSign 签名过期');
    this.listeners.onConnectFail(FAILSTATE.SIGN);
    this.disconnect(DisConnectType.SIGN);
  }

  private socketPull(): void {
    this.pullTime = this.time();
    this.normal.socketPull();
  }

  // --- moving to other servers

  /** The old servers keep bringing signals until the next attempt goes to the new ones. */
  private moveTo(sign: LongConnSign): void {
    this.nextSign = sign;
    this.reconnect(ReConnectType.ATS);
  }

  private takeUpMove(): void {
    if (!this.nextSign) return;
    this.settings = readSettings(this.nextSign, this.settings);
    this.nextSign = undefined;
    this.normal.readVersion();
  }

  private dropSocket(): void {
    const old = this.socketClient;
    if (!old) return;
    old.onConnected = old.onClose = old.onScsData = old.onScsError = () => {};
    old.disConnect();
    this.socketClient = undefined;
  }

  private mark(step: string): void {
    this.context[step] = this.services.clock.now();
  }
}
