import { inBackground } from '../base/log/background';
import { logDroppedSignal } from '../base/log/dropped-signals';
import { SocketServiceLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import { isObject } from '../base/tools/type-guards';
import { type ClassSignal, SOCKET_CHANNEL } from '../vocabulary';
import { type Clock, Timer } from './clock';
import { type Connection, JSON_HEADERS } from './connection-settings';
import { formatMsgList, readNoteEntries, readSignal } from './frames';
import type { NoteChannel } from './note-channel';
import type { NoteEntry, ServerFrame } from './protocol';

interface SignalsAnswer {
  msg_list?: unknown;
  has_more?: unknown;
  pre_signal_id?: number;
  max_signal_id?: number;
  next_ids?: unknown[];
}

/** How long the first attempt may delay the socket. A service that doesn't answer must not hold up messages. */
const HEAD_START_MS = 3000;
const TRY_AGAIN_MS = 1000;
/**
 * After this, the recovery is given up. All notes of the class are then played from its beginning, question after
 * question, which is better than an empty class.
 */
const RECOVERY_LIMIT_MS = 15_000;
/** The same for a service that answers and refuses: it may refuse a class in which nothing has happened yet. */
const REFUSAL_LIMIT_MS = 3000;

interface SignalsQuery {
  container_ids: unknown[];
  streamid: string;
  from_uid: string | number | undefined;
  pull_id: number;
}

/**
 * Puts a student who enters late into the class as it stands: fetches the signals of what is open just now. Notes wait
 * for it, messages don't.
 */
export class Recovery {
  private finishLast = false;
  /** Whether the service has answered the last request, even if with an error. */
  private hasAnswered = false;
  /** Whether the service itself has refused the last request. */
  private isRefused = false;
  /** When the service began to refuse, without any other failure since. */
  private refusedSince = Number.POSITIVE_INFINITY;
  private readonly headStartTimer: Timer;
  private readonly retryTimer: Timer;
  /** When `RECOVERY_LIMIT_MS` began to run. Without a network it doesn't run yet. */
  private limitStart = 0;

  constructor(
    private readonly connection: Connection,
    private readonly noteChannel: NoteChannel,
    private readonly identity: { streamid: string; from_uid: string | number | undefined },
    clock: Clock,
    private readonly steadyNow: () => number,
  ) {
    this.headStartTimer = new Timer(clock);
    this.retryTimer = new Timer(clock);
  }

  /** Settles when the socket may open. Never fails. */
  async startRecoverLogic(): Promise<void> {
    SocketServiceLog.info('startRecoverLogic');
    // A room's page that reloads starts its class again. The place in the stream is known then, and notes that were
    // held now would never be released.
    if (this.finishLast) return;
    this.noteChannel.isPullBlocked = true;
    this.limitStart = this.steadyNow();
    const headStart = new Promise<void>(resolve => this.headStartTimer.start(HEAD_START_MS, resolve));
    await Promise.race([this.recover(), headStart]);
    this.headStartTimer.stop();
  }

  private async recover(): Promise<void> {
    const lastData = await this.getLastSignalData();
    if (this.finishLast) return;
    if (!lastData) return this.tryLater();
    this.noteChannel.setLastSignalId(lastData.lastId);
    if (lastData.signals.length > 0) this.restore(lastData.signals);
    SocketServiceLog.info('6信道 - 信令恢复完成');
    this.finish();
  }

  /** Ends the recovery, successful or not, and lets the notes come. */
  finish(): void {
    this.finishLast = true;
    this.headStartTimer.stop();
    this.retryTimer.stop();
    this.noteChannel.allowPulls();
  }

  /** Ends the recovery when the class's first note is pushed: the student was there in time, and has missed nothing. */
  onNote({ signal_id, streamid }: ServerFrame): void {
    if (Number(signal_id) === 1 && String(streamid) === String(this.identity.streamid)) this.finish();
  }

  private tryLater(): void {
    SocketServiceLog.info('getLastSignalData false');
    // Without a network the time limit doesn't run: no notes could be fetched anyway.
    const now = this.steadyNow();
    if (this.connection.enableAjax && !this.hasAnswered) this.limitStart = now;
    this.refusedSince = this.isRefused ? Math.min(this.refusedSince, now) : Number.POSITIVE_INFINITY;
    if (now - this.limitStart >= RECOVERY_LIMIT_MS || now - this.refusedSince >= REFUSAL_LIMIT_MS)
      this.finish();
    else this.retryTimer.start(TRY_AGAIN_MS, () => inBackground('startRecoverLogic', this.recover()));
  }

  private restore(signals: ClassSignal[]): void {
    this.noteChannel.restore(signals);
    this.connection.listeners.onSignalReceived(signals, { channel: SOCKET_CHANNEL.NOTE, fromAjax: true });
  }

  /** Returns all signals or, if any request fails, undefined: a class that was recovered in part would stay incomplete. */
  private async getLastSignalData(): Promise<{ lastId: unknown; signals: ClassSignal[] } | undefined> {
    const lastAnswer = await this.getLastContainId();
    if (!lastAnswer) return undefined;
    const { msg_list, max_signal_id: lastId } = lastAnswer;
    SocketServiceLog.info('getLastSignalData sig_id=', lastId, ' data=', msg_list);
    const { interact_contain_id: container_ids } = formatMsgList(readNoteEntries(msg_list));
    if (container_ids.length === 0) return { lastId, signals: [] };
    SocketServiceLog.info('has interact_contain_id', container_ids);
    const pull_id = Number(lastId) + 1;
    const entries = await this.getSignalsByParams({ container_ids, ...this.identity, pull_id });
    if (!entries) return undefined;
    SocketServiceLog.info('lastDataDetail: ', entries.map(entry => `sig_id=${entry.signal_id}`).join(','));
    // What the teacher has sent since the first request comes with the next pull, in its order.
    const earlierEntries = entries.filter(({ signal_id }) => !(Number(signal_id) >= pull_id));
    const signals = earlierEntries
      .flatMap(readRecoveredSignal)
      .sort((a, b) => Number(a.sig_id) - Number(b.sig_id));
    return { lastId, signals };
  }

  private async getLastContainId(): Promise<SignalsAnswer | undefined> {
    const url = this.connection.settings.idcConfig.getlastsignalUrl!;
    const query = { container_ids: ['restore'], ...this.identity };
    SocketServiceLog.info('getLastContainId', query, url);
    return this.request(url, query, '单信令查询请求失败');
  }

  /**
   * Fetches all pages of the answer, one after the other. The place in the stream stays where the first request found
   * it, because later notes on other interactions still have to be fetched.
   */
  private async getSignalsByParams(query: SignalsQuery): Promise<NoteEntry[] | undefined> {
    const { connSign, idcConfig } = this.connection.settings;
    const url = `${idcConfig.getsignalsUrl}?secsign=${connSign}`;
    const entries: NoteEntry[] = [];
    const sentQueries = new Set<string>();
    for (let nextQuery = query; !sentQueries.has(JSON.stringify(nextQuery)); ) {
      sentQueries.add(JSON.stringify(nextQuery));
      const request = { ...nextQuery, need_rm: 1 };
      SocketServiceLog.info('getSignalsByParams', request, url);
      const answer = await this.request(url, request, 'getSignalsByParams 请求失败');
      if (!answer) return undefined;
      entries.push(...readNoteEntries(answer.msg_list));
      if (!answer.has_more) break;
      nextQuery = {
        ...nextQuery,
        pull_id: Number(answer.pre_signal_id),
        container_ids: answer.next_ids ?? [],
      };
    }
    return entries;
  }

  /** The answer's data when the service calls it a success. */
  private async request(url: string, query: object, failureText: string): Promise<SignalsAnswer | undefined> {
    this.hasAnswered = false;
    this.isRefused = false;
    try {
      const answer = await this.connection.post(url, `data=${JSON.stringify(query)}`, JSON_HEADERS);
      this.hasAnswered = true;
      if (isObject(answer) && answer.errNo === 0) return (answer.data ?? {}) as SignalsAnswer;
      this.isRefused = isObject(answer);
      SocketServiceLog.error(failureText, answer);
    } catch (error) {
      SocketServiceLog.error(failureText, (error as Error).message);
    }
    return undefined;
  }
}

/** Unlike later signals, these keep `data` as text: that is how pages expect them. */
function readRecoveredSignal({ signal_id, msg_data }: NoteEntry): ClassSignal[] {
  const onError = (error: unknown) => SocketServiceLog.error('lastDataDetail parseError: ', messageOf(error));
  const signal = readSignal(msg_data, onError);
  if (signal) return [{ ...signal, sig_id: Number(signal_id) }];
  logDroppedSignal('NoteChannel', {}, `note ${signal_id} can't be read`);
  return [];
}
