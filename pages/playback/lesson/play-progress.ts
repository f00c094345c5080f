/** How far the student has come in each recording. The list of downloaded lessons shows it, too. */
import { getLocalItem, setLocalItem } from '../../downloads/stored-lists';

const KEY = 'vod_player_record_list';
const LONGEST_LIST = 20;
/** Seconds. If the student left before this one, the recording starts from the beginning. */
export const BEGINNING = 14;

export class PlayProgress {
  private readonly cacheList = getLocalItem(KEY);

  constructor(private readonly lessonId: string) {}

  private idOf = (liveRoomId: number) => `${this.lessonId}${liveRoomId}`;

  /** Returns the second at which the student left; 0 for the beginning. */
  enter(liveRoomId: number): number {
    const id = this.idOf(liveRoomId);
    const others = Object.keys(this.cacheList).filter(key => key !== id);
    if (Object.keys(this.cacheList).length > LONGEST_LIST) delete this.cacheList[others[0]!];
    const played = Number(this.cacheList[id]?.played);
    return played > BEGINNING ? played : 0;
  }

  note(liveRoomId: number, second: number, totalTime: number): void {
    this.cacheList[this.idOf(liveRoomId)] = { totalTime, played: second === totalTime ? 0 : second };
    if (second > BEGINNING) setLocalItem(KEY, this.cacheList);
  }

  /** Forgets the second: the next time the recording plays from its beginning. */
  finish(liveRoomId: number): void {
    const id = this.idOf(liveRoomId);
    const stored = getLocalItem(KEY);
    delete stored[id];
    delete this.cacheList[id];
    setLocalItem(KEY, stored);
  }
}
