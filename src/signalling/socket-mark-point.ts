import { inBackground } from '../base/log/background';
import { SocketMarkPointLog } from '../base/log/logger';
import { isObject } from '../base/tools/type-guards';
import { type ClassSignal, type DeliveryOptions, SOCKET_CHANNEL } from '../vocabulary';
import { type Clock, Timer } from './clock';
import type { MarkLog, MarkRecord } from './mark-log';

export const ISocketActionEnum = {
  SOCKET_SUCCESS: 100,
  SOCKET_FAILED: 101,
  ENTER_ROOM: 102,
  EXIT_ROOM: 103,
  BACKGROUND: 104,
  SLEEP_MODE: 105,
  IN_ROOM: 200,
  GET_SIGNAL: 300,
  SEND_SIGNAL: 301,
  HTTP_GET_SIGNAL: 302,
  HTTP_SEND_SIGNAL: 303,
  GET_MESSAGE: 1300,
  HTTP_GET_MESSAGE: 1301,
} as const;

/** The kinds of marks that a page may send. */
export const IMarkPointKeyEnum = {
  INITPARAMS: 'initParams',
  CONNECT: 'connect',
  INROOM: 'inRoom',
  LOCKSCREEN: 'lockScreen',
  EXITROOM: 'exitRoom',
  CLASSOVER: 'classOver',
} as const;

/** Samples of a student who is in the room, with the connection down or up. */
const SAMPLE_DISCONNECTED = 1;
const SAMPLE_CONNECTED = 3;

const SAMPLE_INTERVAL_MS = 980;
const SAMPLES_PER_RECORD = 60;
const UPLOAD_INTERVAL_MS = 120_000;

/** The collector knows these signals by another number. */
const MESSAGE_TYPES: Record<number, number> = { 36003: 7 };

export interface Mark {
  action: unknown;
  st?: unknown;
  et?: unknown;
  data?: unknown;
}

export interface MarkDependencies {
  clock: Clock;
  log: MarkLog;
  /** Converts a time of the computer's clock to the class's clock. */
  toClassTime(moment: number): number;
  /** Facts about the client, which are part of every record. */
  client: Record<string, unknown>;
  /** False in development builds, which keep their logs on the disk. */
  sendsLogs: boolean;
  /** Registers a listener for marks that pages send. */
  onPageMark(listener: (mark: unknown) => void): void;
}

type RoomState = '' | 'start' | 'stop' | 'classOver';

/** Keeps the log of how well a class's connection served the student, and sends it every two minutes. */
export class SocketMarkPoint {
  private hasInit = false;
  private hasClassOver = false;
  private isConnected = false;
  private roomState: RoomState = '';
  private idctag = 'default';
  private commonFields: Record<string, unknown> = {};
  private samples: number[] = [];
  private periodStart = 0;
  /** Signals of the current period; the same one is marked once in each. */
  private readonly seenSignals = new Set<string>();
  private readonly sampleTimer: Timer;
  private readonly uploadTimer: Timer;

  constructor(private readonly dependencies: MarkDependencies) {
    this.sampleTimer = new Timer(dependencies.clock);
    this.uploadTimer = new Timer(dependencies.clock);
  }

  /** Begins a class, and sends what earlier ones have left. */
  init(idctag = 'default'): void {
    SocketMarkPointLog.info('init', idctag);
    if (!this.hasInit) this.dependencies.onPageMark(mark => this.onFeMarkPoint(mark));
    this.hasInit = true;
    this.idctag = idctag;
    this.hasClassOver = this.isConnected = false;
    this.roomState = '';
    this.sampleTimer.stop();
    this.beginPeriod(0);
    if (this.dependencies.sendsLogs) this.upload();
    else this.runSafely(() => this.dependencies.log.clear());
    this.startUploads();
  }

  updateLCSStatus(isConnected: boolean): void {
    this.isConnected = isConnected;
  }

  markConnect({ action, data, ...mark }: Mark): void {
    SocketMarkPointLog.info('markConnect', action, mark);
    const details = isObject(data) ? data : {};
    const times = {
      st: this.getClassTime(mark.st ?? details.st),
      et: this.getClassTime(mark.et ?? details.et),
    };
    this.write([{ action, ...details, ...times }]);
    if (action === ISocketActionEnum.SOCKET_SUCCESS) this.isConnected = true;
    if (action === ISocketActionEnum.SOCKET_FAILED) this.isConnected = false;
    if (action === ISocketActionEnum.ENTER_ROOM) this.changeRoomState('start', details);
    if (action === ISocketActionEnum.EXIT_ROOM) this.changeRoomState('stop');
  }

  handleSignal(signals: ClassSignal[], { channel, fromAjax }: DeliveryOptions): void {
    const now = this.getClassTime();
    const times = { st: now, et: now };
    if (channel === SOCKET_CHANNEL.NOTE) {
      const action = fromAjax ? ISocketActionEnum.HTTP_GET_SIGNAL : ISocketActionEnum.GET_SIGNAL;
      const newSignals = fromAjax ? signals : signals.filter(({ sig_id }) => this.markSeen(sig_id));
      this.write(
        newSignals.map(({ sig_id, sig_no }) => {
          const msgType = MESSAGE_TYPES[Number(sig_no)] ?? sig_no;
          return { action, signalID: sig_id, ...times, msgType };
        }),
      );
    }
    const action = fromAjax ? ISocketActionEnum.HTTP_GET_MESSAGE : ISocketActionEnum.GET_MESSAGE;
    const messages = signals.filter(({ msg_id }) => msg_id);
    this.write(messages.map(({ msg_id: msgid }) => ({ action, msgid, ...times })));
  }

  /** The connection has been ended: the student leaves. */
  markExitROOM(): void {
    SocketMarkPointLog.info('markExitROOM');
    if (this.hasInit) this.changeRoomState('stop');
  }

  private onFeMarkPoint(mark: unknown): void {
    const { point, data } = isObject(mark) ? mark : {};
    const record = isObject(data) ? data : {};
    if (point === IMarkPointKeyEnum.INITPARAMS) {
      SocketMarkPointLog.info('initParams', record);
      this.commonFields = { ...this.commonFields, ...record, ...this.dependencies.client };
    } else if (point === IMarkPointKeyEnum.CONNECT) {
      this.markConnect({ action: undefined, ...record });
    } else if (point === IMarkPointKeyEnum.EXITROOM) {
      this.changeRoomState('stop');
    } else if (point === IMarkPointKeyEnum.CLASSOVER) {
      this.changeRoomState('classOver');
    }
  }

  // --- samples: whether the student is in the room with the connection up

  private changeRoomState(state: RoomState, { st }: Record<string, unknown> = {}): void {
    SocketMarkPointLog.info('roomStatus', state);
    if (state === this.roomState) {
      SocketMarkPointLog.info('room status 重复', state);
      return;
    }
    this.roomState = state;
    if (state === 'start') {
      this.samples = [];
      this.periodStart = Number(st) || this.getClassTime();
      this.scheduleSample();
      return;
    }
    this.sampleTimer.stop();
    this.endPeriod();
    this.uploadTimer.stop();
    this.upload();
    this.hasClassOver ||= state === 'classOver';
  }

  private scheduleSample(): void {
    this.sampleTimer.start(SAMPLE_INTERVAL_MS, () => {
      if (this.samples.length >= SAMPLES_PER_RECORD) this.endPeriod();
      this.samples.push(this.isConnected ? SAMPLE_CONNECTED : SAMPLE_DISCONNECTED);
      this.scheduleSample();
    });
  }

  private beginPeriod(start: number): void {
    this.samples = [];
    this.periodStart = start;
    this.seenSignals.clear();
  }

  private endPeriod(): void {
    const et = this.getClassTime();
    const { samples: inClass, idctag } = this;
    const st = this.periodStart || et - 1000;
    if (inClass.length > 0) this.write([{ inClass, action: ISocketActionEnum.IN_ROOM, idctag, st, et }]);
    this.beginPeriod(et);
  }

  /** Returns whether the signal is new in this period. */
  private markSeen(signalID: unknown): boolean {
    const key = `${this.commonFields.streamID}_${signalID}`;
    if (this.seenSignals.has(key)) return false;
    this.seenSignals.add(key);
    return true;
  }

  // --- writing and sending

  private getClassTime(moment?: unknown): number {
    return this.dependencies.toClassTime(Number(moment) > 0 ? Number(moment) : this.dependencies.clock.now());
  }

  private write(records: MarkRecord[]): void {
    if (!this.hasInit || this.hasClassOver) {
      SocketMarkPointLog.debug('writeLog2File false  hasinit = ', this.hasInit, this.hasClassOver);
      return;
    }
    // `pathInfo` is for the upload only, so records don't contain it.
    const { pathInfo, ...common } = { ...this.commonFields, ...this.dependencies.client };
    this.runSafely(() => this.dependencies.log.write(records.map(record => ({ ...common, ...record }))));
  }

  /** Logs a failure, such as a full disk, instead of throwing: it may cost marks, but must not disturb the class. */
  private runSafely(work: () => void): void {
    try {
      work();
    } catch (error) {
      SocketMarkPointLog.error('mark log', error);
    }
  }

  private startUploads(): void {
    this.uploadTimer.start(UPLOAD_INTERVAL_MS, () => {
      // The collector needs the student's id. Until the page has sent it, nothing is uploaded and the log grows.
      if (this.commonFields.uid) this.upload();
      if (this.dependencies.sendsLogs) this.startUploads();
    });
  }

  private upload(): void {
    if (this.hasClassOver) return;
    if (!this.dependencies.sendsLogs) {
      SocketMarkPointLog.info('DEV 不上传日志文件');
      this.runSafely(() => this.dependencies.log.keepCopy());
      return;
    }
    inBackground('connection quality log', this.dependencies.log.upload(this.nodesID()));
  }

  /** The path of the room in the service's tree, down to the room itself: "10,20,30". */
  private nodesID(): string | undefined {
    const { pathInfo, liveRoomID } = this.commonFields;
    if (!liveRoomID) return undefined;
    const parentIds = pathInfo ? String(pathInfo).slice(1).split('/') : [];
    return [...parentIds, liveRoomID].map(Number).join();
  }
}
