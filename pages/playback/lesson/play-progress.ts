/** How far the student has come in each recording. The list of downloaded lessons shows it, too. */
import { getLocalItem, isRecordOf, setLocalItem } from '../../downloads/stored-lists';

const STORAGE_KEY = 'vod_player_record_list';
const MAX_LIST_LENGTH = 20;
/** If the student left within this time, the recording starts from the beginning. */
export const BEGINNING_SECONDS = 14;

export class PlayProgress {
  private readonly cacheList = getLocalItem(STORAGE_KEY);

  constructor(
    private readonly lessonId: string,
    private readonly uid: number | string | undefined,
  ) {}

  private recordIdOf = (liveRoomId: number) => `${this.lessonId}${liveRoomId}`;

  /** Returns the second at which the student left; 0 for the beginning. Drops the oldest recording of a full list. */
  lastSecondOf(liveRoomId: number): number {
    const id = this.recordIdOf(liveRoomId);
    const otherIds = Object.keys(this.cacheList).filter(key => key !== id);
    if (Object.keys(this.cacheList).length > MAX_LIST_LENGTH) delete this.cacheList[otherIds[0]!];
    const record = this.cacheList[id];
    const played = record && isRecordOf(this.uid, record) ? Number(record.played) : 0;
    return played > BEGINNING_SECONDS ? played : 0;
  }

  save(liveRoomId: number, second: number, totalTime: number): void {
    const played = second === totalTime ? 0 : second;
    this.cacheList[this.recordIdOf(liveRoomId)] = { totalTime, played, uid: this.uid };
    if (second > BEGINNING_SECONDS) setLocalItem(STORAGE_KEY, this.cacheList);
  }

  /** Forgets the second: the next time the recording plays from its beginning. */
  finish(liveRoomId: number): void {
    const id = this.recordIdOf(liveRoomId);
    const storedList = getLocalItem(STORAGE_KEY);
    delete storedList[id];
    delete this.cacheList[id];
    setLocalItem(STORAGE_KEY, storedList);
  }
}
