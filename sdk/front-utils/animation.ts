/** Animations that are drawn frame by frame. */

/** An easing function with the signature of older libraries, whose first argument is unused. */
export type Easing = (_: undefined, time: number, from: number, change: number, duration: number) => number;

const EASINGS: Record<string, Easing> = {
  linear: (_, time, from, change, duration) => from + (change * time) / duration,
  easeInQuad: (_, time, from, change, duration) => from + change * (time / duration) ** 2,
  easeOutQuad: (_, time, from, change, duration) => from + change * (1 - (1 - time / duration) ** 2),
};

type Step = (this: Animation, progress: number) => void;
export interface AnimationOptions {
  duration?: number;
  delay?: number;
  easing?: Easing | string;
  start?: Step;
  step?: Step;
  complete?: Step;
}

/** `requestAnimationFrame`, or a timer where there is none. */
export class Frame {
  private readonly madeAt = Date.now();
  raf = (draw: FrameRequestCallback): number =>
    globalThis.requestAnimationFrame?.(draw) ??
    Number(setTimeout(() => draw(globalThis.performance?.now() ?? Date.now() - this.madeAt), 1000 / 60));
  caf = (id: number): void => (globalThis.cancelAnimationFrame ?? clearTimeout)(id);
}

export class Animation {
  state: 'PLAYING' | 'PAUSED' | 'STOP' = 'STOP';
  private readonly options: AnimationOptions;
  private readonly frame = new Frame();
  private frameId = 0;
  private startedAt = 0;
  private elapsed = 0;
  private progress = 0;
  private delay: number;
  private hasBegun = false;

  constructor(options: AnimationOptions);
  constructor(duration: number, step: Step, easing?: Easing | string, complete?: Step);
  constructor(
    durationOrOptions?: number | AnimationOptions,
    step?: Step,
    easing?: Easing | string,
    complete?: Step,
  ) {
    if (durationOrOptions === undefined) throw new Error('[Animation Exception]: No arguments.');
    this.options =
      typeof durationOrOptions === 'object'
        ? durationOrOptions
        : { duration: durationOrOptions, step, easing, complete };
    this.delay = this.options.delay ?? 0;
    this.resume();
  }

  /** Goes on where it was stopped. The delay counts only the first time. */
  resume(): void {
    if (this.state === 'PLAYING') return;
    if (this.hasBegun) this.delay = 0;
    this.state = 'PLAYING';
    this.startedAt = performance.now();
    this.draw(this.startedAt, this.elapsed);
  }

  stop(): number {
    if (this.state !== 'PLAYING') return this.progress;
    this.frame.caf(this.frameId);
    this.state = this.progress === 1 ? 'STOP' : 'PAUSED';
    return this.progress;
  }

  private draw(now: number, elapsedBefore: number): void {
    const { startedAt } = this;
    const runningMs = now - startedAt - this.delay;
    if (runningMs >= 0) this.advance(elapsedBefore + runningMs);
    // The `complete` callback may have restarted the animation.
    if (this.state === 'PLAYING' && this.startedAt === startedAt)
      this.frameId = this.frame.raf(next => this.draw(next, elapsedBefore));
  }

  private advance(elapsed: number): void {
    const { duration = 400, easing, start, step, complete } = this.options;
    if (!this.hasBegun) {
      this.hasBegun = true;
      start?.call(this, 0);
      step?.call(this, 0);
      return;
    }
    this.elapsed = elapsed;
    if (elapsed < duration) {
      const ease = typeof easing === 'function' ? easing : (EASINGS[easing ?? ''] ?? EASINGS.easeOutQuad!);
      this.progress = ease(undefined, elapsed, 0, 1, duration);
      step?.call(this, this.progress);
      return;
    }
    if (this.progress !== 1) step?.call(this, 1);
    Object.assign(this, { elapsed: 0, progress: 0, state: 'STOP' });
    complete?.call(this, 1);
  }
}
