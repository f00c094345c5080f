/** How far the student has come in each recording. The list of downloaded lessons shows it, too. */
import { getLocalItem, isRecordOf, setLocalItem } from '../../downloads/stored-lists';

const KEY = 'vod_player_record_list';
const LONGEST_LIST = 20;
/** Seconds. If the student left before this one, the recording starts from the beginning. */
export const BEGINNING = 14;

export class PlayProgress {
  private readonly cacheList = getLocalItem(KEY);

  constructor(
    private readonly lessonId: string,
    private readonly uid: number | string | undefined,
  ) {}

  private idOf = (liveRoomId: number) => `${this.lessonId}${liveRoomId}`;

  /** Returns the second at which the student left; 0 for the beginning. Drops the oldest recording of a full list. */
  lastSecondOf(liveRoomId: number): number {
    const id = this.idOf(liveRoomId);
    const otherIds = Object.keys(this.cacheList).filter(key => key !== id);
    if (Object.keys(this.cacheList).length > LONGEST_LIST) delete this.cacheList[otherIds[0]!];
    const record = this.cacheList[id];
    const played = record && isRecordOf(this.uid, record) ? Number(record.played) : 0;
    return played > BEGINNING ? played : 0;
  }

  save(liveRoomId: number, second: number, totalTime: number): void {
    const played = second === totalTime ? 0 : second;
    this.cacheList[this.idOf(liveRoomId)] = { totalTime, played, uid: this.uid };
    if (second > BEGINNING) setLocalItem(KEY, this.cacheList);
  }

  /** Forgets the second: the next time the recording plays from its beginning. */
  finish(liveRoomId: number): void {
    const id = this.idOf(liveRoomId);
    const storedList = getLocalItem(KEY);
    delete storedList[id];
    delete this.cacheList[id];
    setLocalItem(KEY, storedList);
  }
}
