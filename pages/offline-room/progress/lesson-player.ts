/** The room's player, as far as the lesson's progress drives it. Positions and lengths are whole seconds. */
export interface LessonPlayer {
  init(options: LessonFilm): Promise<unknown>;
  on(event: string, handler: (...values: never[]) => void): void;
  play(): unknown;
  pause(): unknown;
  seek(position: number): unknown;
  setPlaySpeed(speed: number): unknown;
  /** 0 to 100. */
  setVol(volume: number): unknown;
  getduration(): number;
  getCurrentPosition(): number;
  /** Whole: also what players share, for one that is to start anew. */
  destroy(isWhole?: boolean): unknown;
}

export interface LessonFilm {
  /** The playlist on this disk; empty where there is none. */
  url: string;
  uid: unknown;
  lessonId: unknown;
  appId: unknown;
  liveroomId: number;
  /** Where the picture goes. */
  [picture: string]: unknown;
}

/** Of the lesson's picture: courseware, and the teacher where the room shows her. */
export type Rectangle = number[];
