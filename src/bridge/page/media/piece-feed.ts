/**
 * Gives a video the pieces of a recording on the disk, some ahead of where it plays. The browser takes a playlist as
 * well, but gives the whole recording up for one bad piece, and waits for ever where one ends too soon.
 */
import { clockOf, hasSound, readPackets } from './packets';
import type { Piece } from './playlist';

const KIND = 'video/mp2t; codecs="avc1.4d401f,mp4a.40.2"';
const SILENT_KIND = 'video/mp2t; codecs="avc1.4d401f"';

/** Seconds of the film that are kept after and before the current position: some 10 MB in high definition. */
const AHEAD = 30;
const BEHIND = 30;
/** Seconds of the film that may be missing in one place. A drive that is gone would make a longer search slow. */
const LONGEST_GAP = 120;
/** Seconds. Pictures and sound of a piece don't end together, nor exactly when the playlist says. */
const TOLERANCE = 0.25;

const NOTHING_LEFT = 'what follows of the recording cannot be read';

export interface FeedEvents {
  /** Nothing of what follows can be played. */
  failed(reason: string): void;
  /** A part that can't be read was left out. */
  skipped(from: number, to: number): void;
}

export class PieceFeed {
  private readonly ready = new Set<number>();
  private readonly unreadable = new Set<number>();
  /** Pieces that couldn't be read ahead. They are read again when the video gets there: the drive may be back. */
  private readonly postponed = new Set<number>();
  private source = new MediaSource();
  /** The piece added last, if it reached its end: the next one can follow without a new offset. */
  private last: number | undefined;
  /** What the recording's clock showed, or would have shown, at the start of the film. */
  private clockAtStart = 0;
  /** The piece that the browser has refused. The video's 'error' event follows. */
  private refused: number | undefined;
  private wake = () => {};
  private readonly onPlayback = () => this.wake();

  constructor(
    private readonly video: HTMLVideoElement,
    private readonly pieces: readonly Piece[],
    private readonly events: FeedEvents,
  ) {
    for (const name of PLAYBACK_EVENTS) video.addEventListener(name, this.onPlayback);
  }

  get length(): number {
    return this.pieces.at(-1)!.end;
  }

  /** Starts at `position` with a new source. Also called after the browser has failed: it then ignores the old source. */
  open(position: number): void {
    const source = new MediaSource();
    this.source = source;
    this.ready.clear();
    this.last = undefined;
    this.refused = undefined;
    const address = URL.createObjectURL(source);
    source.addEventListener(
      'sourceopen',
      () => {
        URL.revokeObjectURL(address);
        source.duration = this.length;
        const buffer = source.addSourceBuffer(KIND);
        buffer.mode = 'sequence';
        // If the browser can't read a piece, the source ends, and the video's 'error' event tells why.
        this.run(source, buffer).catch(error => console.warn('player', error));
      },
      { once: true },
    );
    this.video.src = address;
    this.video.currentTime = position;
  }

  close(): void {
    this.source = new MediaSource();
    for (const name of PLAYBACK_EVENTS) this.video.removeEventListener(name, this.onPlayback);
    this.wake();
  }

  /** Lets unreadable pieces be read again, because the student may have plugged the drive in again. */
  tryAgain(): void {
    this.unreadable.clear();
  }

  /**
   * Goes on after the browser has failed. Leaves out the piece that it has refused. If there is none, leaves out the one
   * that was playing, but only when the browser fails there for the second time.
   */
  recover(isRepeated: boolean): void {
    const { currentTime } = this.video;
    const playing = this.pieceAt(currentTime);
    const isSuspect = (place: number) => place >= playing && !this.unreadable.has(place);
    if (this.refused !== undefined) this.unreadable.add(this.refused);
    else if (isRepeated) this.unreadable.add(this.pieces.findIndex((_, place) => isSuspect(place)));
    this.open(currentTime);
  }

  private readonly isCurrent = (source: MediaSource) => this.source === source;

  /** Waits for the video's next event only right after a look at the video, and so misses none. */
  private async run(source: MediaSource, buffer: SourceBuffer): Promise<void> {
    while (this.isCurrent(source)) {
      const next = this.findMissing();
      if (next !== undefined) await this.add(next, source, buffer);
      else {
        // Tells the browser the film's real length, so that it leaves a position beyond it.
        this.end(source, buffer);
        this.skipGap();
        await new Promise<void>(resolve => (this.wake = resolve));
        if (this.isCurrent(source)) await this.forget(buffer);
      }
    }
  }

  /** Returns the last piece for any later time: films are a few frames longer than their playlists say. */
  private pieceAt(time: number): number {
    const place = this.pieces.findIndex(({ end }) => end > time);
    return place < 0 ? this.pieces.length - 1 : place;
  }

  /** The next piece to add, at most `AHEAD` seconds ahead. Looks further only while the video can't go on. */
  private findMissing(): number | undefined {
    const { currentTime } = this.video;
    const playing = this.pieceAt(currentTime);
    const canGoOn = this.canGoOn();
    let reach = canGoOn ? AHEAD : LONGEST_GAP;
    for (let place = playing; place < this.pieces.length; place++) {
      if (this.pieces[place]!.start > currentTime + reach) return undefined;
      if (this.ready.has(place)) {
        // The video can skip to this piece.
        if (place > playing) reach = AHEAD;
      } else if (!this.unreadable.has(place) && !(canGoOn && this.postponed.has(place))) return place;
    }
    return undefined;
  }

  private async add(place: number, source: MediaSource, buffer: SourceBuffer): Promise<void> {
    const { address, start, end } = this.pieces[place]!;
    const packets = await readPackets(address);
    if (!this.isCurrent(source)) return;
    if (!packets) {
      console.warn('player', 'a part of the recording cannot be read', address);
      (this.canGoOn() ? this.postponed : this.unreadable).add(place);
      return;
    }
    // The browser refuses a film without sound if its type announces sound.
    if (this.ready.size === 0) buffer.changeType(hasSound(packets) ? KIND : SILENT_KIND);
    const clockAtStart = clockOf(packets) - start;
    // Where the class was interrupted, the recording's clock starts anew.
    const isInterrupted = Math.abs(clockAtStart - this.clockAtStart) > 4 * TOLERANCE;
    this.clockAtStart = clockAtStart;
    if (this.last !== place - 1 || isInterrupted) {
      if (source.readyState === 'open') buffer.abort();
      buffer.timestampOffset = start;
    }
    buffer.appendBuffer(packets);
    await settled(buffer).catch(error => {
      this.refused = place;
      throw error;
    });
    if (!this.isCurrent(source)) return;
    this.ready.add(place);
    // The drive is back, so the next pieces can be read ahead again.
    if (this.postponed.has(place)) this.postponed.clear();
    // After a piece that ends too soon, the next one needs an offset, otherwise it would move up into the gap.
    this.last = this.playableUntil(start + TOLERANCE) > end - 2 * TOLERANCE ? place : undefined;
  }

  /** Ends the stream after the last piece. Otherwise the browser would wait for more, and not play the last pictures. */
  private end(source: MediaSource, buffer: SourceBuffer): void {
    if (source.readyState !== 'open' || !this.ready.has(this.pieces.length - 1)) return;
    // Releases pictures that the browser holds back until their successors come. Impossible once the source has ended.
    buffer.abort();
    source.endOfStream();
    this.last = undefined;
  }

  /** The time up to which the video can play from `time` without a break. `time` itself if nothing is there to play. */
  private playableUntil(time: number): number {
    const { buffered } = this.video;
    for (let range = 0; range < buffered.length; range++) {
      if (buffered.start(range) <= time && buffered.end(range) > time) return buffered.end(range);
    }
    return time;
  }

  /** Skips a missing part when the video has played up to it. */
  private skipGap(): void {
    const { buffered, currentTime } = this.video;
    if (this.canGoOn()) return;
    for (let range = 0; range < buffered.length; range++) {
      const next = buffered.start(range);
      if (next <= currentTime) continue;
      if (next - currentTime > 1) this.events.skipped(currentTime, next);
      this.video.currentTime = next + 0.01;
      return;
    }
    this.events.failed(NOTHING_LEFT);
  }

  /** Whether the video has enough to go on by itself. It stops a few pictures before the last one it has. */
  private canGoOn(): boolean {
    const { currentTime, duration, readyState } = this.video;
    const until = this.playableUntil(currentTime);
    if (this.source.readyState === 'ended' && until > duration - 2 * TOLERANCE) return true;
    return until - currentTime > (readyState < HTMLMediaElement.HAVE_FUTURE_DATA ? 4 : 1) * TOLERANCE;
  }

  private async forget(buffer: SourceBuffer): Promise<void> {
    const { currentTime } = this.video;
    for (const place of this.ready) {
      const { start, end } = this.pieces[place]!;
      if (end > currentTime - BEHIND && start < currentTime + 2 * AHEAD) continue;
      this.ready.delete(place);
      // The next piece may begin a little early, and would lose its first pictures.
      if (end - start <= 2 * TOLERANCE) continue;
      buffer.remove(start, end - TOLERANCE);
      await settled(buffer);
    }
  }
}

const PLAYBACK_EVENTS = ['timeupdate', 'seeking', 'waiting'] as const;

const settled = (buffer: SourceBuffer): Promise<void> =>
  new Promise((resolve, reject) => {
    buffer.onupdateend = () => resolve();
    buffer.onerror = () => reject(new Error('the browser could not read a part of the recording'));
  });
