import { type Clock, Timer } from '../../src/signalling/clock';
import type { ClassSignal } from '../../src/vocabulary';

/**
 * NORMAL is the channel of messages, which have versions. NOTE is the channel of notes, which have numbers. Both reach
 * everybody in the class.
 */
export type ClassChannel = 'NORMAL' | 'NOTE';

/** What a teacher does at a moment of the lesson. */
export interface ScriptedSignal {
  /** Seconds from the start. */
  at: number;
  /** By default NOTE: shown when the teacher's video has come to the moment at which the signal was made. */
  channel?: ClassChannel;
  signal: ClassSignal;
}

export interface PlayOptions {
  /** 60 plays a minute in a second. */
  speed?: number;
}

type SignalListener = (channel: ClassChannel, count: number) => void;

/** One class: everything its teacher has sent, and a lesson that plays itself. */
export class ClassRoom {
  readonly messages: ClassSignal[] = [];
  readonly notes: ClassSignal[] = [];
  lessonId = 0;
  private readonly listeners = new Set<SignalListener>();
  private readonly stepTimer: Timer;

  constructor(
    readonly liveRoomId: number,
    private readonly clock: Pick<Clock, 'now' | 'after'>,
  ) {
    this.stepTimer = new Timer(clock);
  }

  /** How many students are connected. */
  get studentCount(): number {
    return this.listeners.size;
  }

  onSignal(listener: SignalListener): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  send(signal: ClassSignal, channel: ClassChannel = 'NOTE'): void {
    const stream = channel === 'NOTE' ? this.notes : this.messages;
    const id = `${channel.toLowerCase()}-${this.liveRoomId}-${stream.length + 1}`;
    const recipients = this.lessonId
      ? { lesson_id: this.lessonId }
      : { isnm: 1, to_roomids: [this.liveRoomId] };
    stream.push({
      sig_v: 1,
      sig_ss: 1,
      sig_uid: id,
      trace_id: `trace-${id}`,
      time_produce: this.clock.now(),
      msg_id: id,
      ...recipients,
      ...signal,
    });
    for (const listener of this.listeners) listener(channel, stream.length);
  }

  /** Sends the script's signals at their times. A lesson that was playing ends. */
  play(script: readonly ScriptedSignal[], { speed = 1 }: PlayOptions = {}): void {
    const remainingSteps = [...script].sort((a, b) => a.at - b.at);
    const startTime = this.clock.now();
    const sendNext = () => {
      const step = remainingSteps.shift();
      if (!step) return;
      const dueTime = startTime + (step.at * 1000) / speed;
      this.stepTimer.start(Math.max(0, dueTime - this.clock.now()), () => {
        this.send(step.signal, step.channel);
        sendNext();
      });
    };
    this.stepTimer.stop();
    sendNext();
  }

  stop(): void {
    this.stepTimer.stop();
  }

  get isPlaying(): boolean {
    return this.stepTimer.isRunning;
  }
}
