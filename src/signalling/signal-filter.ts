import { logDroppedSignal } from '../base/log/dropped-signals';
import { isObject } from '../base/tools/type-guards';
import { type ClassSignal, type DeliveryOptions, SignalVersion } from '../vocabulary';
import type { SignalConfig } from './class-connection';
import { RecentKeys } from './recent-keys';

/** What the class's page has stored about the signals of its lesson. */
export interface OperatedSignals {
  /** Numbers of the signals that the page has dealt with itself. */
  readOperatedIds(): string[];
  readAnswerStates(): { interactId?: unknown; excludeInPlayback?: unknown; interactType?: string }[];
}

/** Decides which signals go on towards pages and containers. All classes of a run share one filter. */
export class SignalFilter {
  private isAI = false;
  private readonly _cacheMsgId = new RecentKeys();
  private readonly _cacheSignId = new RecentKeys();
  private readonly _cacheLCSUniqueId = new RecentKeys();

  constructor(
    private readonly operatedSignals: OperatedSignals,
    /** Tells the student, on the class's pages, why an interaction is left out. */
    private readonly notify: (text: string) => void,
  ) {}

  _bootstrap({ isAI = false }: Pick<SignalConfig, 'isAI'>): void {
    this.isAI = isAI;
  }

  _stop(): void {
    this._cacheLCSUniqueId.clear();
  }

  /** Drops repeated signals. The same signal can come over the socket, over HTTP and in a batch. */
  _LCSDataFilter(signals: ClassSignal[], { from }: Pick<DeliveryOptions, 'from'>): ClassSignal[] {
    if (from === 'recovery') return signals;
    return signals.filter(signal => {
      const { sig_uid, time_produce, trace_id } = signal;
      if (!sig_uid || !time_produce || !trace_id) return true;
      const isNew = this._cacheLCSUniqueId.add(`${sig_uid}${time_produce}${trace_id}`);
      if (!isNew)
        logDroppedSignal('_LCSDataFilter', signal, `LCSDataFilter repeat : ${time_produce} ${trace_id}`);
      return isNew;
    });
  }

  /**
   * Keeps the signals that are for this room. Every room of a course gets all signals; each signal names either the
   * rooms that it is for or a lesson.
   */
  _filterLessonId(
    { configLessonId, configLiveRoomId }: { configLessonId: unknown; configLiveRoomId: unknown },
    signals: ClassSignal[],
  ): ClassSignal[] {
    return signals.filter(signal => {
      const { isnm, to_roomids, to_lessonid, lessonId, lesson_id } = signal;
      const addressedLessonId = [to_lessonid, lessonId, lesson_id].find(Number);
      const isForUs = isnm
        ? Array.isArray(to_roomids) && to_roomids.map(Number).includes(Number(configLiveRoomId))
        : addressedLessonId !== undefined && Number(addressedLessonId) === Number(configLessonId);
      const addressee = isnm ? `rooms ${to_roomids}` : `lesson ${addressedLessonId}`;
      if (!isForUs)
        logDroppedSignal('_filterLessonId', signal, `filterLessonId false, it is for ${addressee}`);
      return isForUs;
    });
  }

  /** Drops what the class's page has already dealt with. */
  _filterOperatedSignal(signals: ClassSignal[]): ClassSignal[] {
    if (this.isAI || signals.length === 0) return signals;
    const operatedIds = new Set(this.operatedSignals.readOperatedIds());
    return signals.filter(signal => {
      if (signal.sig_id && operatedIds.has(String(signal.sig_id))) {
        logDroppedSignal('_filterOperatedSignal', signal, `filterOperatedSignal 前端已消费 ${signal.sig_id}`);
        return false;
      }
      if (signal.sig_id && !signal.packId) signal.packId = signal.sig_id;
      return true;
    });
  }

  /** Drops repeated signals. Recovered ones pass at each entry: they show a student who comes back what is open now. */
  _filterMsgId(signals: ClassSignal[], isRecovery = false): ClassSignal[] {
    if (isRecovery) for (const { msg_id } of signals) this._cacheMsgId.delete(msg_id);
    return signals.filter(signal => {
      if (!signal.msg_id || this._cacheMsgId.add(signal.msg_id)) return true;
      logDroppedSignal('_filterMsgId', signal, `filterMsgId msg 重复 ${signal.msg_id}`);
      return false;
    });
  }

  /** Drops notes that pages have had, also in an earlier visit: an AI class gets all its notes again at each entry. */
  _filterMsgIdV2(signals: ClassSignal[]): ClassSignal[] {
    return signals.filter(signal => {
      const { sig_v, time_produce, sig_uid } = signal;
      if (sig_v !== SignalVersion.new || this._cacheSignId.add(`${time_produce}_${sig_uid}`)) return true;
      logDroppedSignal('_filterMsgIdV2', signal, `filterMsgIdV2 id 重复 ${time_produce}`);
      return false;
    });
  }

  /** Some interactions need other students and a teacher, so a replayed lesson goes without them. */
  _filterMsgIdByInteractId(signals: ClassSignal[]): ClassSignal[] {
    if (this.isAI) return signals;
    const states = this.operatedSignals.readAnswerStates();
    return signals.filter(signal => {
      const interactId = isObject(signal.data) ? signal.data.interactId : undefined;
      const state = states.find(
        entry => entry.interactId === interactId && Number(entry.excludeInPlayback) === 1,
      );
      if (!state) return true;
      logDroppedSignal('_filterMsgIdByInteractId', signal, 'left out in a replay');
      this.notify(`回放暂不支持${state.interactType || '当前互动'}哦\n请在直播中参与`);
      return false;
    });
  }
}
