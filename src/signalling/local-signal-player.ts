import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { logDroppedSignal } from '../base/log/dropped-signals';
import { LocalSignalLog } from '../base/log/logger';
import { messageOf } from '../base/tools/failures';
import { type ClassSignal, ContainerFlag, SignalPlayerIpcEvent } from '../vocabulary';
import { handleIgnoreSignal, type IgnoreRule } from './ignore-rules';
import type { SignalStore } from './recorded-signals';
import type { SignalWindow } from './signal-window';

/**
 * The video's position. NaN if the page doesn't know it yet and sends null: 0 would play the lesson from its beginning.
 */
const parsePosition = (data: unknown) => Number.parseFloat(String(data));

interface RecordedLesson {
  store: Pick<SignalStore, 'getAllSignals' | 'getSignalsByTimeRange'>;
  rules: IgnoreRule[];
  thumbnails: object;
}

/** The empty recording of a live class. Its pages ask for a recording as well, and wait for the answer. */
export const EMPTY_RECORDING: RecordedLesson = {
  store: { getAllSignals: () => [], getSignalsByTimeRange: () => [] },
  rules: [],
  thumbnails: {},
};

/** Plays the signals of a recorded lesson as the classroom page moves through its video. */
export class LocalSignalPlayer {
  /** The video's position in milliseconds. */
  private ct = 0;
  private readonly stopListening: () => void;

  constructor(
    private readonly window: SignalWindow,
    private readonly lesson: RecordedLesson,
    private readonly onSignals: (signals: ClassSignal[]) => void,
  ) {
    this.stopListening = window.onMainMessage((name, data, source) => this.onMessage(name, data, source));
  }

  stop(): void {
    this.stopListening();
  }

  private onMessage(name: string, data: unknown, { sourceID }: { sourceID: number }): void {
    const reply = (value: unknown) =>
      this.window.send2RenderProcess(
        SignalPlayerIpcEvent.RETURN_DATA,
        { type: name, data: value },
        { targetId: sourceID, targetType: ContainerFlag.BV },
      );
    if (name === SignalPlayerIpcEvent.UPDATE) this.update(parsePosition(data));
    else if (name === SignalPlayerIpcEvent.SEEK) this.seek(parsePosition(data));
    else if (name === SignalPlayerIpcEvent.GET_DATA) reply(this.getAllSignals());
    else if (name === SignalPlayerIpcEvent.GET_VIDEO_THUMBNAIL) reply(this.lesson.thumbnails);
  }

  private update(position: number): void {
    if (Number.isNaN(position)) return;
    const { store, rules } = this.lesson;
    const dueSignals = store.getSignalsByTimeRange(this.ct, position);
    const signals = handleIgnoreSignal(rules, dueSignals);
    for (const signal of dueSignals) {
      if (!signals.includes(signal))
        logDroppedSignal('LocalSignalPlayer', signal, 'on the black list of the course');
    }
    this.ct = position;
    if (signals.length > 0) this.onSignals(signals);
  }

  /** What lies between the old and the new position is not played. */
  private seek(position: number): void {
    if (!Number.isNaN(position)) this.ct = position;
  }

  private getAllSignals() {
    const { store, rules } = this.lesson;
    return store.getAllSignals().filter(({ data }) => handleIgnoreSignal(rules, [data]).length > 0);
  }
}

/** The small pictures for the video's time line; an empty record when the lesson has none. */
export function readThumbnails(folder?: string): object {
  if (!folder) {
    LocalSignalLog.info('not found playback video thumbnail path');
    return {};
  }
  try {
    const map = JSON.parse(readFileSync(join(folder, 'playback_thumbnail_map.json'), 'utf8'));
    return { ...map, prefix: `${map.cdnDomain}${map.prefix}` };
  } catch (error) {
    LocalSignalLog.error('_parseVideoThumbnail error', messageOf(error));
    return {};
  }
}
