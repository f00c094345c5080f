import { inBackground } from '../base/log/background';
import { SocketServiceLog } from '../base/log/logger';
import { isObject } from '../base/tools/type-guards';
import { type ClassSignal, SOCKET_CHANNEL } from '../vocabulary';
import { type Clock, Timer } from './clock';
import { AS_JSON, type Line } from './connection';
import { formatMsgList, noteEntries } from './frames';
import type { NoteChannel } from './note-channel';
import type { NoteEntry } from './protocol';

interface SignalsAnswer {
  msg_list?: unknown;
  has_more?: unknown;
  pre_signal_id?: number;
  max_signal_id?: number;
  next_ids?: unknown[];
}

/** Without an answer everything since the beginning of the class would come once more: it is asked for so often (ms). */
const TRIES = 8;
const TRY_AGAIN = 1000;
/** Without a socket nothing else would come either, so there is more time. */
const TRIES_WITHOUT_SOCKET = 60;

interface SignalsQuery {
  container_ids: unknown[];
  streamid: string;
  from_uid: string | number | undefined;
  pull_id: number;
}

/** Puts a student who enters late into the class as it stands: fetches the signals of what is open just now. */
export class Recovery {
  private finishLast = false;
  private failures = 0;
  private readonly timer: Timer;
  private readonly limit: Timer;

  constructor(
    private readonly line: Line,
    private readonly note: NoteChannel,
    private readonly who: { streamid: string; from_uid: string | number | undefined },
    clock: Clock,
  ) {
    this.timer = new Timer(clock);
    this.limit = new Timer(clock);
  }

  /** Never fails: without it the class still goes on from here. */
  async startRecoverLogic(): Promise<void> {
    SocketServiceLog.info('startRecoverLogic');
    if (this.finishLast || this.line.isEnded) return;
    const last = await this.getLastContainId();
    if (this.finishLast) return;
    if (!last) return this.tryLater();
    const { msg_list, max_signal_id } = last;
    SocketServiceLog.info('getLastSignalData sig_id=', max_signal_id, ' data=', msg_list);
    const { interact_contain_id: open } = formatMsgList(noteEntries(msg_list));
    this.note.setLastSignalId(max_signal_id);
    if (open.length > 0 && !(await this.restore(open, Number(max_signal_id) + 1))) return this.tryLater();
    SocketServiceLog.info('6信道 - 信令恢复完成');
    this.finishLast = true;
    this.note.goOn();
  }

  /** The numbered signals wait for it, all others don't. */
  private tryLater(): void {
    this.failures += 1;
    SocketServiceLog.info('getLastSignalData false', this.failures);
    this.note.isHeld = true;
    if (this.failures === 1) this.limitTries();
    this.timer.start(TRY_AGAIN, () => inBackground('startRecoverLogic', this.startRecoverLogic()));
  }

  /** A student who comes in before his network does has his tries when it is there. */
  private limitTries(): void {
    const { enableAjax: wasAway } = this.line;
    this.limit.start(TRIES * TRY_AGAIN, () => {
      if (this.finishLast || this.line.isEnded) return;
      if ((wasAway || this.line.enableAjax) && this.failures < TRIES_WITHOUT_SOCKET) return this.limitTries();
      this.finishLast = true;
      this.note.goOn();
    });
  }

  /** Whether all of it has come. */
  private async restore(container_ids: unknown[], pull_id: number): Promise<boolean> {
    SocketServiceLog.info('has interact_contain_id', container_ids);
    const entries = await this.getSignalsByParams({ container_ids, ...this.who, pull_id });
    if (!entries) return false;
    SocketServiceLog.info('lastDataDetail: ', entries.map(entry => `sig_id=${entry.signal_id}`).join(','));
    const signals = entries.flatMap(recoveredSignal).sort((a, b) => Number(a.sig_id) - Number(b.sig_id));
    this.note.restore(signals);
    this.line.listeners.onSignalReceived(signals, { channel: SOCKET_CHANNEL.NOTE, fromAjax: true });
    return true;
  }

  private async getLastContainId(): Promise<SignalsAnswer | undefined> {
    const url = this.line.settings.idcConfig.getlastsignalUrl!;
    const query = { container_ids: ['restore'], ...this.who };
    SocketServiceLog.info('getLastContainId', query, url);
    return this.ask(url, query, '单信令查询请求失败');
  }

  /**
   * All pages of the answer, one after the other. The place in the stream stays where the first question found it: what
   * has happened since then to anything else is still to be fetched.
   */
  private async getSignalsByParams(query: SignalsQuery): Promise<NoteEntry[] | undefined> {
    const { connSign, idcConfig } = this.line.settings;
    const url = `${idcConfig.getsignalsUrl}?secsign=${connSign}`;
    const found: NoteEntry[] = [];
    const asked = new Set<string>();
    for (let next = query; !asked.has(JSON.stringify(next)); ) {
      asked.add(JSON.stringify(next));
      const request = { ...next, need_rm: 1 };
      SocketServiceLog.info('getSignalsByParams', request, url);
      const answer = await this.ask(url, request, 'getSignalsByParams 请求失败');
      if (!answer) return undefined;
      found.push(...noteEntries(answer.msg_list));
      if (!answer.has_more) break;
      next = { ...next, pull_id: Number(answer.pre_signal_id), container_ids: answer.next_ids ?? [] };
    }
    return found;
  }

  /** The answer's data when the service calls it a success. */
  private async ask(url: string, query: object, failure: string): Promise<SignalsAnswer | undefined> {
    try {
      const answer = await this.line.post(url, `data=${JSON.stringify(query)}`, AS_JSON);
      if (isObject(answer) && answer.errNo === 0) return (answer.data ?? {}) as SignalsAnswer;
      SocketServiceLog.error(failure, answer);
    } catch (error) {
      SocketServiceLog.error(failure, (error as Error).message);
    }
    return undefined;
  }
}

/** Unlike later signals, these keep `data` as text: that is how pages expect them. */
function recoveredSignal({ signal_id, msg_data }: NoteEntry): ClassSignal[] {
  try {
    const read = typeof msg_data === 'string' ? JSON.parse(msg_data) : msg_data;
    if (isObject(read)) return [{ ...(read as ClassSignal), sig_id: Number(signal_id) }];
  } catch (error) {
    SocketServiceLog.error('lastDataDetail parseError: ', (error as Error).message);
  }
  return [];
}
