/**
 * Gives a video the segments of a recording on the disk, some ahead of where it plays. The browser takes a playlist as
 * well, but gives the whole recording up for one bad segment, and waits for ever where one ends too soon.
 */
import { clockOf, hasSound, readPackets } from './packets';
import type { Segment } from './playlist';

const MIME_TYPE = 'video/mp2t; codecs="avc1.4d401f,mp4a.40.2"';
const SILENT_MIME_TYPE = 'video/mp2t; codecs="avc1.4d401f"';

/** How much of the film is kept after and before the current position: some 10 MB in high definition. */
const SECONDS_AHEAD = 30;
const SECONDS_BEHIND = 30;
/** Seconds of the film that may be missing in one place. A drive that is gone would make a longer search slow. */
const MAX_GAP = 120;
/** Seconds. Pictures and sound of a segment don't end together, nor exactly when the playlist says. */
const TOLERANCE = 0.25;

const NOTHING_LEFT = 'what follows of the recording cannot be read';

export interface FeedEvents {
  /** Nothing of what follows can be played. */
  failed(reason: string): void;
  /** A part that can't be read was left out. */
  skipped(from: number, to: number): void;
}

export class SegmentFeed {
  private readonly loadedSegments = new Set<number>();
  private readonly unreadableSegments = new Set<number>();
  /** Pieces that couldn't be read ahead. They are read again when the video gets there: the drive may be back. */
  private readonly postponedSegments = new Set<number>();
  private source = new MediaSource();
  /** The segment added last, if it reached its end: the next one can follow without a new offset. */
  private lastAppended: number | undefined;
  /** What the recording's clock showed, or would have shown, at the start of the film. */
  private clockAtStart = 0;
  /** The segment that the browser has refused. The video's 'error' event follows. */
  private refusedSegment: number | undefined;
  private wake = () => {};
  private readonly onPlayback = () => this.wake();

  constructor(
    private readonly video: HTMLVideoElement,
    private readonly segments: readonly Segment[],
    private readonly events: FeedEvents,
  ) {
    for (const name of PLAYBACK_EVENTS) video.addEventListener(name, this.onPlayback);
  }

  get length(): number {
    return this.segments.at(-1)!.end;
  }

  /** Starts at `position` with a new source. Also called after the browser has failed: it then ignores the old source. */
  open(position: number): void {
    const source = new MediaSource();
    this.source = source;
    this.loadedSegments.clear();
    this.lastAppended = undefined;
    this.refusedSegment = undefined;
    const address = URL.createObjectURL(source);
    source.addEventListener(
      'sourceopen',
      () => {
        URL.revokeObjectURL(address);
        source.duration = this.length;
        const buffer = source.addSourceBuffer(MIME_TYPE);
        buffer.mode = 'sequence';
        // If the browser can't read a segment, the source ends, and the video's 'error' event tells why.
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

  /** Lets unreadable segments be read again, because the student may have plugged the drive in again. */
  retryUnreadable(): void {
    this.unreadableSegments.clear();
  }

  /**
   * Goes on after the browser has failed. Leaves out the segment that it has refused. If there is none, leaves out the
   * one that was playing, but only when the browser fails there for the second time.
   */
  recover(isRepeated: boolean): void {
    const { currentTime } = this.video;
    const playingIndex = this.segmentAt(currentTime);
    const isSuspect = (index: number) => index >= playingIndex && !this.unreadableSegments.has(index);
    if (this.refusedSegment !== undefined) this.unreadableSegments.add(this.refusedSegment);
    else if (isRepeated) this.unreadableSegments.add(this.segments.findIndex((_, index) => isSuspect(index)));
    this.open(currentTime);
  }

  private readonly isCurrent = (source: MediaSource) => this.source === source;

  /** Waits for the video's next event only right after a look at the video, and so misses none. */
  private async run(source: MediaSource, buffer: SourceBuffer): Promise<void> {
    while (this.isCurrent(source)) {
      const next = this.findNextToLoad();
      if (next !== undefined) await this.appendSegment(next, source, buffer);
      else {
        // Tells the browser the film's real length, so that it leaves a position beyond it.
        this.endStream(source, buffer);
        this.skipGap();
        await new Promise<void>(resolve => (this.wake = resolve));
        if (this.isCurrent(source)) await this.removeDistant(buffer);
      }
    }
  }

  /** Returns the last segment for any later time: films are a few frames longer than their playlists say. */
  private segmentAt(time: number): number {
    const index = this.segments.findIndex(({ end }) => end > time);
    return index < 0 ? this.segments.length - 1 : index;
  }

  /** The next segment to add, at most `SECONDS_AHEAD` ahead. Looks further only while the video can't go on. */
  private findNextToLoad(): number | undefined {
    const { currentTime } = this.video;
    const playingIndex = this.segmentAt(currentTime);
    const canGoOn = this.canGoOn();
    let reach = canGoOn ? SECONDS_AHEAD : MAX_GAP;
    for (let index = playingIndex; index < this.segments.length; index++) {
      if (this.segments[index]!.start > currentTime + reach) return undefined;
      if (this.loadedSegments.has(index)) {
        // The video can skip to this segment.
        if (index > playingIndex) reach = SECONDS_AHEAD;
      } else if (!this.unreadableSegments.has(index) && !(canGoOn && this.postponedSegments.has(index)))
        return index;
    }
    return undefined;
  }

  private async appendSegment(index: number, source: MediaSource, buffer: SourceBuffer): Promise<void> {
    const { address, start, end } = this.segments[index]!;
    const packets = await readPackets(address);
    if (!this.isCurrent(source)) return;
    if (!packets) {
      console.warn('player', 'a part of the recording cannot be read', address);
      (this.canGoOn() ? this.postponedSegments : this.unreadableSegments).add(index);
      return;
    }
    // The browser refuses a film without sound if its type announces sound.
    if (this.loadedSegments.size === 0) buffer.changeType(hasSound(packets) ? MIME_TYPE : SILENT_MIME_TYPE);
    const clockAtStart = clockOf(packets) - start;
    // Where the class was interrupted, the recording's clock starts anew.
    const isInterrupted = Math.abs(clockAtStart - this.clockAtStart) > 4 * TOLERANCE;
    this.clockAtStart = clockAtStart;
    if (this.lastAppended !== index - 1 || isInterrupted) {
      if (source.readyState === 'open') buffer.abort();
      buffer.timestampOffset = start;
    }
    buffer.appendBuffer(packets);
    await settled(buffer).catch(error => {
      this.refusedSegment = index;
      throw error;
    });
    if (!this.isCurrent(source)) return;
    this.loadedSegments.add(index);
    // The drive is back, so the next segments can be read ahead again.
    if (this.postponedSegments.has(index)) this.postponedSegments.clear();
    // After a segment that ends too soon, the next one needs an offset, otherwise it would move up into the gap.
    this.lastAppended = this.playableUntil(start + TOLERANCE) > end - 2 * TOLERANCE ? index : undefined;
  }

  /** Ends the stream after the last segment. Otherwise the browser waits for more, and leaves out the last pictures. */
  private endStream(source: MediaSource, buffer: SourceBuffer): void {
    if (source.readyState !== 'open' || !this.loadedSegments.has(this.segments.length - 1)) return;
    // Releases pictures that the browser holds back until their successors come. Impossible once the source has ended.
    buffer.abort();
    source.endOfStream();
    this.lastAppended = undefined;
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
    const playableEnd = this.playableUntil(currentTime);
    if (this.source.readyState === 'ended' && playableEnd > duration - 2 * TOLERANCE) return true;
    return playableEnd - currentTime > (readyState < HTMLMediaElement.HAVE_FUTURE_DATA ? 4 : 1) * TOLERANCE;
  }

  private async removeDistant(buffer: SourceBuffer): Promise<void> {
    const { currentTime } = this.video;
    for (const index of this.loadedSegments) {
      const { start, end } = this.segments[index]!;
      if (end > currentTime - SECONDS_BEHIND && start < currentTime + 2 * SECONDS_AHEAD) continue;
      this.loadedSegments.delete(index);
      // The next segment may begin a little early, and would lose its first pictures.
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
