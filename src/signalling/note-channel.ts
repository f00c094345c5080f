import { inBackground } from '../base/log/background';
import { dropped } from '../base/log/dropped';
import { SocketServiceLog } from '../base/log/logger';
import { type ClassSignal, SOCKET_CHANNEL } from '../vocabulary';
import { type Clock, Timer } from './clock';
import { AS_JSON, type Line } from './connection';
import { noteEntries, noteSignals } from './frames';
import { AjaxCountType, type DeliveryOptions, FRAME, type NoteEntry, type ServerFrame } from './protocol';
import { RecentKeys } from './recent-keys';
import type { SocketTrack } from './socket-track';

/** Begins the message of a request that found no network. */
const OFFLINE = 'net::ERR_INTERNET_DISCONNECTED';

/** After so many answers without anything new, the service doesn't know of the signals that are missing. */
const EMPTY_ANSWERS = 2;

/**
 * The notes of a class: signals with numbers. They are handed on in the order of these and each of them once; where one
 * is missing, those after it wait until the service has been asked.
 */
export class NoteChannel {
  /** The highest number up to which nothing is missing. */
  private lastSignalId = 0;
  /** Came in and wait to be handed on, by number; a number may come without a signal. */
  private readonly waiting = new Map<number, ClassSignal | undefined>();
  private readonly handedOn = new RecentKeys();
  /** Nothing is asked for until it is known how far the class is: all of it would come. */
  isHeld = false;
  private emptyAnswers = 0;
  private pullNoteTime = 0;
  private readonly poll: Timer;

  constructor(
    private readonly line: Line,
    private readonly lcsChannelId: string,
    clock: Clock,
    private readonly time: () => number,
    private readonly counters: Pick<SocketTrack, 'ajaxCount'>,
  ) {
    this.poll = new Timer(clock);
  }

  setLastSignalId(id: unknown): void {
    const next = Number(id);
    if (!Number.isSafeInteger(next) || next < this.lastSignalId) return;
    SocketServiceLog.debug('最新 signal id = ', next, this.lastSignalId);
    this.lastSignalId = next;
  }

  /** A single signal, pushed by the server. */
  onRemedy60005Message(frame: ServerFrame): void {
    SocketServiceLog.debug('on60005: sig_id=', frame.signal_id, ' data=', frame);
    const [entry] = noteEntries([frame]);
    // What is pushed meanwhile comes with the first pull.
    if (!entry || this.isHeld) return;
    if (String(frame.streamid) !== String(this.lcsChannelId)) {
      for (const signal of noteSignals([entry])) dropped('NoteChannel', signal, "another stream's");
      return;
    }
    const id = Number(entry.signal_id);
    this.receive([entry]);
    this.closeRanks();
    const isInOrder = id <= this.lastSignalId;
    SocketServiceLog.debug('id 连续性检测结果为 ', isInOrder);
    if (isInOrder) this.handOn();
    else this.noteSocketPull();
  }

  /** The answer to a pull, over the socket or HTTP. */
  onRemedy60004Message(frame: ServerFrame): void {
    const entries = noteEntries(frame.msg_list);
    if (entries.length > 0) this.onBatch(entries, Boolean(frame.has_more));
    else this.onNothingNew();
  }

  /** Asks for all signals after the last one; not again within `waitNotetime` unless it has to be at once. */
  noteSocketPull(immediate = false): void {
    if (this.isHeld) return;
    const now = this.time();
    if (!immediate && now - this.pullNoteTime < this.line.settings.waitNotetime) return;
    this.pullNoteTime = now;
    const { lastSignalId: pull_id, lcsChannelId: streamid } = this;
    this.line.sendSocket({ sig_no: FRAME.COMPENSTATEPULLMESSAGE, pull_id, streamid });
  }

  /** The place in the stream is found, or won't be. */
  goOn(): void {
    if (!this.isHeld) return;
    this.isHeld = false;
    this.noteSocketPull(true);
  }

  /** A step of the connection's checks. */
  checkAckNoteSync(): void {
    const isDue = this.time() - this.pullNoteTime > this.line.settings.ackNoteSyncInterval;
    if (isDue || this.waiting.size > 0) this.noteSocketPull();
  }

  /** Fetches over HTTP, again and again, until there is a socket. Attempts to open one in between delay nothing. */
  startNoteAjaxPull(): void {
    if (this.poll.isRunning) return;
    const { scsNoteInterval } = this.line.settings;
    const isWanted = scsNoteInterval > 0 && Number.isFinite(scsNoteInterval);
    if (isWanted) this.poll.start(scsNoteInterval, () => inBackground('startNoteAjaxPull', this.pollOnce()));
  }

  stopNoteAjaxPull(): void {
    this.poll.stop();
  }

  /** Hands on what shows a late student the class as it stands. Some of it may come again with the next pull. */
  restore(signals: ClassSignal[]): void {
    for (const signal of signals) this.isNew(signal);
    this.CBOnNoteMsg(signals, 'recovery');
  }

  private CBOnNoteMsg(signals: ClassSignal[], from?: DeliveryOptions['from']): void {
    const { listeners, enableAjax: fromAjax } = this.line;
    listeners.onMsg(signals, { channel: SOCKET_CHANNEL.NOTE, from, fromAjax });
  }

  private async pollOnce(): Promise<void> {
    if (!this.isHeld) await this.noteAjaxPull();
    // Meanwhile a socket may have opened, or another reconnection have begun a poll of its own.
    if (this.line.enableAjax) this.startNoteAjaxPull();
  }

  private async noteAjaxPull(): Promise<void> {
    const { noteUrl } = this.line.settings.idcConfig;
    const { connSign } = this.line.settings;
    const held = this.lastSignalId;
    const body = `secsign=${connSign}&signal_id=${held}`;
    SocketServiceLog.info('noteAjaxPull', noteUrl, body);
    let answer: ServerFrame;
    try {
      answer = (await this.line.post(noteUrl!, body, AS_JSON)) as ServerFrame;
      this.counters.ajaxCount(AjaxCountType.SUCCESS);
    } catch (error) {
      const { message } = error as Error;
      // An answer that nobody can read is an answer all the same, and counts as both.
      if (error instanceof SyntaxError) this.counters.ajaxCount(AjaxCountType.SUCCESS);
      this.counters.ajaxCount(message.startsWith(OFFLINE) ? AjaxCountType.DISCONNECTED : AjaxCountType.ERROR);
      return SocketServiceLog.error('短链接拉取失败(6信道): ', message);
    }
    this.onRemedy60004Message(answer ?? {});
    if (answer?.has_more && this.lastSignalId > held) {
      SocketServiceLog.info('noteAjaxPull has more');
      await this.noteAjaxPull();
    }
  }

  private onBatch(entries: NoteEntry[], hasMore: boolean): void {
    SocketServiceLog.info('on60004 count=', entries.length, entries[0]);
    const held = this.lastSignalId;
    const highest = entries.reduce((id, entry) => Math.max(id, Number(entry.signal_id)), 0);
    SocketServiceLog.info('60004 set new signal id', highest);
    this.setLastSignalId(highest);
    this.receive(entries);
    this.closeRanks();
    if (hasMore && this.lastSignalId > held) {
      SocketServiceLog.info('60004 get more :', this.lastSignalId);
      this.noteSocketPull(true);
    } else {
      this.handOn();
    }
  }

  private receive(entries: NoteEntry[]): void {
    // Signals that come while others wait say nothing of the missing one.
    if (this.waiting.size === 0) this.emptyAnswers = 0;
    const signals = noteSignals(entries);
    for (const { signal_id } of entries) this.waiting.set(Number(signal_id), undefined);
    for (const signal of signals) this.waiting.set(signal.sig_id!, signal);
    this.line.listeners.onSignalReceived(signals, { channel: SOCKET_CHANNEL.NOTE });
  }

  /** Signals that waited for the one that has come now follow it. */
  private closeRanks(): void {
    while (this.waiting.has(this.lastSignalId + 1)) this.setLastSignalId(this.lastSignalId + 1);
  }

  private onNothingNew(): void {
    this.emptyAnswers++;
    this.handOn(this.emptyAnswers < EMPTY_ANSWERS ? this.lastSignalId : Number.POSITIVE_INFINITY);
  }

  private handOn(upTo = this.lastSignalId): void {
    const due = [...this.waiting].filter(([id]) => id <= upTo).sort(([a], [b]) => a - b);
    for (const [id] of due) this.waiting.delete(id);
    const signals = due.flatMap(([, signal]) => signal ?? []).filter(signal => this.isNew(signal));
    if (signals.length > 0) this.CBOnNoteMsg(signals);
  }

  /** The number alone doesn't tell: a service that starts anew counts from one again. */
  private isNew(signal: ClassSignal): boolean {
    const { sig_id, sig_uid, time_produce } = signal;
    const isNew = this.handedOn.add(`${sig_id}_${sig_uid}_${time_produce}`);
    if (!isNew) dropped('NoteChannel', signal, 'handed on before');
    return isNew;
  }
}
