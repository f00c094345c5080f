import { inBackground } from '../base/log/background';
import { logDroppedSignal } from '../base/log/dropped-signals';
import { SocketServiceLog } from '../base/log/logger';
import { isObject } from '../base/tools/type-guards';
import { type ClassSignal, type DeliveryOptions, SOCKET_CHANNEL } from '../vocabulary';
import { type Clock, Timer } from './clock';
import { type Connection, JSON_HEADERS } from './connection-settings';
import { readNoteEntries, readNoteSignals } from './frames';
import { AjaxCountType, FRAME, type NoteEntry, type ServerFrame } from './protocol';
import { RecentKeys } from './recent-keys';
import type { SocketTrack } from './socket-track';

/** How the error of a request without a network begins. */
const OFFLINE_ERROR = 'net::ERR_INTERNET_DISCONNECTED';

/** After so many empty answers the missing notes are given up, and those that wait for them are delivered. */
const MAX_EMPTY_ANSWERS = 2;

/**
 * The notes of a class, which are numbered signals. Each is delivered once, in the order of the numbers. If a number is
 * missing, the notes after it wait until the service has been asked for it.
 */
export class NoteChannel {
  /** The highest number up to which nothing is missing. */
  private lastSignalId = 0;
  /** Notes that wait to be delivered, by number. A note that can't be read is undefined. */
  private readonly waitingNotes = new Map<number, ClassSignal | undefined>();
  private readonly deliveredKeys = new RecentKeys();
  /** While this is set, nothing is pulled: without a known place in the stream, all notes of the class would come. */
  isPullBlocked = false;
  private emptyAnswerCount = 0;
  private pullNoteTime = 0;
  private readonly pollTimer: Timer;

  constructor(
    private readonly connection: Connection,
    private readonly lcsChannelId: string,
    clock: Clock,
    private readonly steadyNow: () => number,
    private readonly counters: Pick<SocketTrack, 'ajaxCount'>,
  ) {
    this.pollTimer = new Timer(clock);
  }

  setLastSignalId(id: unknown): void {
    const newId = Number(id);
    if (!Number.isSafeInteger(newId) || newId < this.lastSignalId) return;
    SocketServiceLog.debug('最新 signal id = ', newId, this.lastSignalId);
    this.lastSignalId = newId;
  }

  /** A single signal, pushed by the server. */
  onRemedy60005Message(frame: ServerFrame): void {
    SocketServiceLog.debug('on60005: sig_id=', frame.signal_id, ' data=', frame);
    const [entry] = readNoteEntries([frame]);
    // A note that is pushed while pulls are blocked comes again with the first pull.
    if (!entry || this.isPullBlocked) return;
    if (String(frame.streamid) !== String(this.lcsChannelId)) {
      for (const signal of readNoteSignals([entry]))
        logDroppedSignal('NoteChannel', signal, "another stream's");
      return;
    }
    const id = Number(entry.signal_id);
    this.receive([entry]);
    this.advanceLastSignalId();
    const isInOrder = id <= this.lastSignalId;
    SocketServiceLog.debug('id 连续性检测结果为 ', isInOrder);
    if (isInOrder) this.deliverWaiting();
    else {
      SocketServiceLog.info(`note ${id} waits for the one before it`);
      this.noteSocketPull();
    }
  }

  /** The answer to a pull, over the socket or HTTP. */
  onRemedy60004Message(frame: ServerFrame): void {
    const entries = readNoteEntries(frame.msg_list);
    if (entries.length > 0) this.onBatch(entries, Boolean(frame.has_more));
    else this.onNothingNew();
  }

  /** Asks for all notes after the last one, at most once in `waitNotetime` unless `immediate` is set. */
  noteSocketPull(immediate = false): void {
    if (this.isPullBlocked) return;
    const now = this.steadyNow();
    if (!immediate && now - this.pullNoteTime < this.connection.settings.waitNotetime) return;
    this.pullNoteTime = now;
    const { lastSignalId: pull_id, lcsChannelId: streamid } = this;
    this.connection.sendSocket({ sig_no: FRAME.COMPENSTATEPULLMESSAGE, pull_id, streamid });
  }

  /** Lets pulls begin, because the place in the stream has been found or the search for it given up. */
  allowPulls(): void {
    if (!this.isPullBlocked) return;
    this.isPullBlocked = false;
    this.noteSocketPull(true);
  }

  /** Pulls if that is due, or if notes wait for a missing one. The connection calls this regularly. */
  checkAckNoteSync(): void {
    const isDue = this.steadyNow() - this.pullNoteTime > this.connection.settings.ackNoteSyncInterval;
    if (isDue || this.waitingNotes.size > 0) this.noteSocketPull();
  }

  /** Polls over HTTP until a socket brings something. Each failure calls this again, which doesn't delay the poll. */
  startNoteAjaxPull(): void {
    if (this.pollTimer.isRunning) return;
    const { scsNoteInterval } = this.connection.settings;
    const isPollEnabled = scsNoteInterval > 0 && Number.isFinite(scsNoteInterval);
    if (isPollEnabled)
      this.pollTimer.start(scsNoteInterval, () => inBackground('startNoteAjaxPull', this.pollOnce()));
  }

  stopNoteAjaxPull(): void {
    this.pollTimer.stop();
  }

  /** Stops the poll, and drops the notes that still wait for a missing one. */
  end(): void {
    this.stopNoteAjaxPull();
    for (const signal of this.waitingNotes.values()) {
      if (signal) logDroppedSignal('NoteChannel', signal, 'the one before it never came');
    }
    this.waitingNotes.clear();
  }

  /**
   * Delivers the recovered signals, which show a late student what is open now. If the next pull brings some of them
   * again, they are dropped.
   */
  restore(signals: ClassSignal[]): void {
    for (const signal of signals) this.markDelivered(signal);
    this.CBOnNoteMsg(signals, 'recovery');
  }

  private CBOnNoteMsg(signals: ClassSignal[], from?: DeliveryOptions['from']): void {
    const { listeners, enableAjax: fromAjax } = this.connection;
    listeners.onMsg(signals, { channel: SOCKET_CHANNEL.NOTE, from, fromAjax });
  }

  private async pollOnce(): Promise<void> {
    if (!this.isPullBlocked) await this.noteAjaxPull();
    // Go on unless a socket has brought something meanwhile. If a new poll has begun, this call does nothing.
    if (this.connection.enableAjax) this.startNoteAjaxPull();
  }

  private async noteAjaxPull(): Promise<void> {
    const { noteUrl } = this.connection.settings.idcConfig;
    const { connSign } = this.connection.settings;
    const previousId = this.lastSignalId;
    const body = `secsign=${connSign}&signal_id=${previousId}`;
    SocketServiceLog.info('noteAjaxPull', noteUrl, body);
    let answer: ServerFrame;
    try {
      answer = (await this.connection.post(noteUrl!, body, JSON_HEADERS)) as ServerFrame;
      this.counters.ajaxCount(AjaxCountType.SUCCESS);
    } catch (error) {
      const { message } = error as Error;
      // An answer that can't be parsed is counted both as a success and as an error.
      if (error instanceof SyntaxError) this.counters.ajaxCount(AjaxCountType.SUCCESS);
      this.counters.ajaxCount(
        message.startsWith(OFFLINE_ERROR) ? AjaxCountType.DISCONNECTED : AjaxCountType.ERROR,
      );
      return SocketServiceLog.error('短链接拉取失败(6信道): ', message);
    }
    // The service's refusal has no list. It doesn't say that there's nothing new.
    if (isObject(answer) && 'msg_list' in answer) this.onRemedy60004Message(answer);
    if (answer?.has_more && this.lastSignalId > previousId) {
      SocketServiceLog.info('noteAjaxPull has more');
      await this.noteAjaxPull();
    }
  }

  private onBatch(entries: NoteEntry[], hasMore: boolean): void {
    SocketServiceLog.info('on60004 count=', entries.length, entries[0]);
    const previousId = this.lastSignalId;
    const highestId = entries.reduce((id, entry) => Math.max(id, Number(entry.signal_id)), 0);
    SocketServiceLog.info('60004 set new signal id', highestId);
    this.setLastSignalId(highestId);
    this.receive(entries);
    this.advanceLastSignalId();
    if (hasMore && this.lastSignalId > previousId) {
      SocketServiceLog.info('60004 get more :', this.lastSignalId);
      this.noteSocketPull(true);
    } else {
      this.deliverWaiting();
    }
  }

  private receive(entries: NoteEntry[]): void {
    // Keep the count while notes wait: that others arrive doesn't mean that the missing one will.
    if (this.waitingNotes.size === 0) this.emptyAnswerCount = 0;
    const signals = readNoteSignals(entries);
    for (const { signal_id } of entries) this.waitingNotes.set(Number(signal_id), undefined);
    for (const signal of signals) this.waitingNotes.set(signal.sig_id!, signal);
    this.connection.listeners.onSignalReceived(signals, { channel: SOCKET_CHANNEL.NOTE });
  }

  /** Moves `lastSignalId` over the waiting notes that follow it without a gap. */
  private advanceLastSignalId(): void {
    while (this.waitingNotes.has(this.lastSignalId + 1)) this.setLastSignalId(this.lastSignalId + 1);
  }

  private onNothingNew(): void {
    this.emptyAnswerCount++;
    this.deliverWaiting(
      this.emptyAnswerCount < MAX_EMPTY_ANSWERS ? this.lastSignalId : Number.POSITIVE_INFINITY,
    );
  }

  private deliverWaiting(upToId = this.lastSignalId): void {
    const dueNotes = [...this.waitingNotes].filter(([id]) => id <= upToId).sort(([a], [b]) => a - b);
    for (const [id] of dueNotes) this.waitingNotes.delete(id);
    const signals = dueNotes
      .flatMap(([, signal]) => signal ?? [])
      .filter(signal => this.markDelivered(signal));
    if (signals.length > 0) this.CBOnNoteMsg(signals);
  }

  /**
   * Returns false if the note was delivered before. Its number isn't enough: a service that restarts counts from one again.
   */
  private markDelivered(signal: ClassSignal): boolean {
    const { sig_id, sig_uid, time_produce } = signal;
    const isNew = this.deliveredKeys.add(`${sig_id}_${sig_uid}_${time_produce}`);
    if (!isNew) logDroppedSignal('NoteChannel', signal, 'delivered before');
    return isNew;
  }
}
