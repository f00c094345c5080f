/** A teacher, class servers with real sockets, and students, in a time that the test moves. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { ClassPeer } from '../../service/class/class-peer';
import { Service } from '../../service/server';
import type { NetRequestOptions } from '../../src/base/http/net-request';
import type { SignalConfig } from '../../src/signalling/class-connection';
import type { ClassSignal } from '../../src/vocabulary';
import { MovingClock } from './moving-clock';
import { createStudent } from './student-in-class';

export const ROOM_ID = 9001;
export const LESSON_ID = 8101;

/** How long the teacher's video takes to reach the students. */
const VIDEO_DELAY_MS = 2000;

/** Lets sockets and requests of this machine do their work, which takes no time of the test's clock. */
export async function settle(turns = 12): Promise<void> {
  for (let turn = 0; turn < turns; turn++) await new Promise(resolve => setImmediate(resolve));
}

export type Student = Awaited<ReturnType<WholeClass['enterStudent']>>;

export class WholeClass {
  readonly clock = new MovingClock();
  readonly teacher: ClassPeer;
  private service: Service | undefined;
  private readonly folder = mkdtempSync(join(tmpdir(), 'class-'));

  constructor() {
    const { clock } = this;
    // The service's clock never jumps.
    this.teacher = new ClassPeer({ now: () => clock.trueTime, after: (ms, run) => clock.after(ms, run) });
  }

  async start(): Promise<this> {
    this.service = await new Service([this.teacher]).start();
    return this;
  }

  async close(): Promise<void> {
    await this.service?.close();
    rmSync(this.folder, { recursive: true });
  }

  /** Paths that were asked over HTTP. */
  get requestedPaths(): string[] {
    return this.service!.requests.map(({ path }) => path);
  }

  /** Enters the class at once. `heard`: what reaches the listeners, by channel. */
  async enterStudent(config: SignalConfig = {}) {
    const { clock } = this;
    const lcsConfig = this.teacher.server.createLcsConfig(ROOM_ID, LESSON_ID);
    const student = createStudent({
      clock,
      logFolder: this.folder,
      facts: { uid: 21, options: {}, classData: { liveRoomId: ROOM_ID, lcsConfig } },
      request: (url, options) => this.request(url, options),
    });
    const heard: Record<string, ClassSignal[]> = { NORMAL: [], NOTE: [], LOCAL: [] };
    student.signals.on('SP_ON_MESSAGE', (signals: ClassSignal[], channel: string) =>
      heard[channel]!.push(...signals),
    );
    await student.enter({ lessonId: LESSON_ID, liveRoomId: ROOM_ID, enableSocketChannel6: true, ...config });
    await settle();
    return { ...student, heard };
  }

  private async request(url: string, { timeout = 0, ...options }: NetRequestOptions) {
    const controller = new AbortController();
    const cancelTimeout = this.clock.after(timeout, () => controller.abort());
    try {
      const response = await fetch(url, { ...(options as RequestInit), signal: controller.signal });
      this.clock.learnServiceTime();
      const date = new Date(this.clock.trueTime).toUTCString();
      return { headers: { date }, json: () => response.json() };
    } finally {
      cancelTimeout();
    }
  }

  /** Lets seconds go by. In each of them the students' pages report the position of the teacher's video. */
  async passSeconds(count: number, ...students: Pick<Student, 'window'>[]): Promise<void> {
    for (let second = 0; second < count; second++) {
      const { trueTime } = this.clock;
      for (const { window } of students) {
        window.say('syncMediaTimeStamp', {
          timeStamp: trueTime - VIDEO_DELAY_MS,
          createTime: this.clock.now(),
        });
      }
      this.clock.pass(1000);
      await settle();
    }
  }

  /** Lets time go by until something has happened, a minute at most: on a busy machine sockets take their time. */
  async passUntil(hasHappened: () => boolean, ...students: Pick<Student, 'window'>[]): Promise<void> {
    for (let second = 0; second < 60 && !hasHappened(); second++) await this.passSeconds(1, ...students);
    if (!hasHappened()) throw new Error(`not within a minute: ${hasHappened}`);
  }
}
