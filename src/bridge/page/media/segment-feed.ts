/**
 * Gives a video the segments of a recording on the disk, some ahead of where it plays. The browser takes a playlist as
 * well, but gives the whole recording up for one bad segment, and waits for ever where one ends too soon.
 */
import { hasSound, readClockSeconds, readPackets } from './packets';
import type { Segment } from './playlist';

const MIME_TYPE = 'video/mp2t; codecs="avc1.4d401f,mp4a.40.2"';
const SILENT_MIME_TYPE = 'video/mp2t; codecs="avc1.4d401f"';

/** How much of the film is kept after and before the current position: some 10 MB in high definition. */
const SECONDS_AHEAD = 30;
const SECONDS_BEHIND = 30;
/** Seconds of the film that may be missing in one place. A drive that is gone would make a longer search slow. */
const MAX_GAP_SECONDS = 120;
/** Seconds. Pictures and sound of a segment don't end together, nor exactly when the playlist says. */
const TOLERANCE_SECONDS = 0.25;

const NOTHING_LEFT = 'what follows of the recording cannot be read';

export interface FeedEvents {
  /** Nothing of what follows can be played. */
  onFailed(reason: string): void;
  /** A part that can't be read was left out. */
  onSkipped(from: number, to: number): void;
}

export class SegmentFeed {
  private readonly loadedIndexes = new Set<number>();
  private readonly unreadableIndexes = new Set<number>();
  /** Segments that couldn't be read ahead. They are read again when the video gets there: the drive may be back. */
  private readonly postponedIndexes = new Set<number>();
  private source = new MediaSource();
  /** The segment added last, if it reached its end: the next one can follow without a new offset. */
  private lastAppendedIndex: number | undefined;
  /** What the recording's clock showed, or would have shown, at the start of the film. */
  private clockAtStart = 0;
  /** The segment that the browser has refused. The video's 'error' event follows. */
  private refusedIndex: number | undefined;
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
    this.loadedIndexes.clear();
    this.lastAppendedIndex = undefined;
    this.refusedIndex = undefined;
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
    this.unreadableIndexes.clear();
  }

  /**
   * Goes on after the browser has failed. Leaves out the segment that it has refused. If there is none, leaves out the
   * one that was playing, but only when the browser fails there for the second time.
   */
  recover(isRepeated: boolean): void {
    const { currentTime } = this.video;
    const playingIndex = this.findIndexAt(currentTime);
    const isSuspect = (index: number) => index >= playingIndex && !this.unreadableIndexes.has(index);
    if (this.refusedIndex !== undefined) this.unreadableIndexes.add(this.refusedIndex);
    else if (isRepeated) this.unreadableIndexes.add(this.segments.findIndex((_, index) => isSuspect(index)));
    this.open(currentTime);
  }

  private readonly isCurrent = (source: MediaSource) => this.source === source;

  /**
   * Adds segments as the video plays. No event of the video is missed, because the wait for the next one begins right after
   * the check.
   */
  private async run(source: MediaSource, buffer: SourceBuffer): Promise<void> {
    while (this.isCurrent(source)) {
      const nextIndex = this.findNextToLoad();
      if (nextIndex !== undefined) await this.appendSegment(nextIndex, source, buffer);
      else {
        // Tells the browser the film's real length, so that it leaves a position beyond it.
        this.endStream(source, buffer);
        this.skipGap();
        await new Promise<void>(resolve => (this.wake = resolve));
        if (this.isCurrent(source)) await this.removeDistantSegments(buffer);
      }
    }
  }

  /** Returns the last segment for any later time: films are a few frames longer than their playlists say. */
  private findIndexAt(time: number): number {
    const index = this.segments.findIndex(({ end }) => end > time);
    return index < 0 ? this.segments.length - 1 : index;
  }

  /** The next segment to add, at most `SECONDS_AHEAD` ahead. Looks further only while the video can't go on. */
  private findNextToLoad(): number | undefined {
    const { currentTime } = this.video;
    const playingIndex = this.findIndexAt(currentTime);
    const canGoOn = this.canGoOn();
    let reach = canGoOn ? SECONDS_AHEAD : MAX_GAP_SECONDS;
    for (let index = playingIndex; index < this.segments.length; index++) {
      if (this.segments[index]!.start > currentTime + reach) return undefined;
      if (this.loadedIndexes.has(index)) {
        // The video can skip to this segment.
        if (index > playingIndex) reach = SECONDS_AHEAD;
      } else if (!this.unreadableIndexes.has(index) && !(canGoOn && this.postponedIndexes.has(index)))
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
      (this.canGoOn() ? this.postponedIndexes : this.unreadableIndexes).add(index);
      return;
    }
    // The browser refuses a film without sound if its type announces sound.
    if (this.loadedIndexes.size === 0) buffer.changeType(hasSound(packets) ? MIME_TYPE : SILENT_MIME_TYPE);
    const clockAtStart = readClockSeconds(packets) - start;
    // Where the class was interrupted, the recording's clock starts anew.
    const isInterrupted = Math.abs(clockAtStart - this.clockAtStart) > 4 * TOLERANCE_SECONDS;
    this.clockAtStart = clockAtStart;
    if (this.lastAppendedIndex !== index - 1 || isInterrupted) {
      if (source.readyState === 'open') buffer.abort();
      buffer.timestampOffset = start;
    }
    buffer.appendBuffer(packets);
    await waitForUpdate(buffer).catch(error => {
      this.refusedIndex = index;
      throw error;
    });
    if (!this.isCurrent(source)) return;
    this.loadedIndexes.add(index);
    // The drive is back, so the next segments can be read ahead again.
    if (this.postponedIndexes.has(index)) this.postponedIndexes.clear();
    // After a segment that ends too soon, the next one needs an offset, otherwise it would move up into the gap.
    this.lastAppendedIndex =
      this.findPlayableEnd(start + TOLERANCE_SECONDS) > end - 2 * TOLERANCE_SECONDS ? index : undefined;
  }

  /** Ends the stream after the last segment. Otherwise the browser waits for more, and leaves out the last pictures. */
  private endStream(source: MediaSource, buffer: SourceBuffer): void {
    if (source.readyState !== 'open' || !this.loadedIndexes.has(this.segments.length - 1)) return;
    // Releases pictures that the browser holds back until their successors come. Impossible once the source has ended.
    buffer.abort();
    source.endOfStream();
    this.lastAppendedIndex = undefined;
  }

  /** The time up to which the video can play from `time` without a break. `time` itself if nothing is there to play. */
  private findPlayableEnd(time: number): number {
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
      const nextStart = buffered.start(range);
      if (nextStart <= currentTime) continue;
      if (nextStart - currentTime > 1) this.events.onSkipped(currentTime, nextStart);
      this.video.currentTime = nextStart + 0.01;
      return;
    }
    this.events.onFailed(NOTHING_LEFT);
  }

  /** Whether the video has enough to go on by itself. It stops a few pictures before the last one it has. */
  private canGoOn(): boolean {
    const { currentTime, duration, readyState } = this.video;
    const playableEnd = this.findPlayableEnd(currentTime);
    if (this.source.readyState === 'ended' && playableEnd > duration - 2 * TOLERANCE_SECONDS) return true;
    return (
      playableEnd - currentTime > (readyState < HTMLMediaElement.HAVE_FUTURE_DATA ? 4 : 1) * TOLERANCE_SECONDS
    );
  }

  private async removeDistantSegments(buffer: SourceBuffer): Promise<void> {
    const { currentTime } = this.video;
    for (const index of this.loadedIndexes) {
      const { start, end } = this.segments[index]!;
      if (end > currentTime - SECONDS_BEHIND && start < currentTime + 2 * SECONDS_AHEAD) continue;
      this.loadedIndexes.delete(index);
      // The next segment may begin a little early, and would lose its first pictures.
      if (end - start <= 2 * TOLERANCE_SECONDS) continue;
      buffer.remove(start, end - TOLERANCE_SECONDS);
      await waitForUpdate(buffer);
    }
  }
}

const PLAYBACK_EVENTS = ['timeupdate', 'seeking', 'waiting'] as const;

const waitForUpdate = (buffer: SourceBuffer): Promise<void> =>
  new Promise((resolve, reject) => {
    buffer.onupdateend = () => resolve();
    buffer.onerror = () => reject(new Error('the browser could not read a part of the recording'));
  });
