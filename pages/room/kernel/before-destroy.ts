/**
 * Before a classroom closes or changes to another room, each of its pages tidies up. The classroom page waits until all
 * have finished, and then lets the change go ahead or asks the client to close the class.
 */
import { RoomViewEvent } from '../vocabulary/view-events';
import type { RoomHost } from './host';
import { isRoomPage } from './room-env';

export interface BeforeDestroyHook {
  name: string;
  fn(autoClose: boolean): unknown;
  /** "end" runs after all others. */
  type?: string;
}
interface RoomEnd {
  /** Whether the class closes when all have finished. */
  autoClose: boolean;
  trigger: string;
}
interface FinishedPage extends RoomEnd {
  currentPathName: string;
}

const ROOM_CHANGES: readonly string[] = ['room-change', 'room-change-banxue'];

export class BeforeDestroyQueue {
  readonly queue: (BeforeDestroyHook & { id: number })[] = [];
  private lastId = 0;
  private readonly currentPathName = location.pathname;
  private isRegistered = false;

  constructor(
    private readonly bus: RoomHost['invokeEmitOn'],
    private readonly exitClassRoom: () => void,
    private readonly isClassroom = isRoomPage(),
  ) {
    this.log('constructor');
    this.registerEventsAllPage();
    if (this.isClassroom) this.registerEventsOnlyRoom();
  }

  isRoom(): 'room' | undefined {
    return this.isClassroom ? 'room' : undefined;
  }

  /** With its first hook a page registers itself, so that the end of the room waits for it. */
  add(hook: BeforeDestroyHook): number {
    if (!this.isRegistered) {
      this.isRegistered = true;
      this.bus.emit(RoomViewEvent.classRoomRegisterName, this.currentPathName);
    }
    this.queue.push({ ...hook, id: ++this.lastId });
    return this.lastId;
  }

  async execute(roomEnd: RoomEnd): Promise<void> {
    if (this.queue.length === 0) return;
    const isLast = ({ type }: BeforeDestroyHook) => type === 'end';
    await this.runAll(
      this.queue.filter(hook => !isLast(hook)),
      roomEnd.autoClose,
    );
    await this.runAll(this.queue.filter(isLast), roomEnd.autoClose);
    this.triggerClassRoomDestroyed(roomEnd);
    this.log('execute end');
  }

  triggerClassRoomDestroyed({ autoClose, trigger }: RoomEnd): void {
    const { currentPathName } = this;
    this.bus.emit(RoomViewEvent.classRoomDestroyed, { currentPathName, autoClose, trigger });
  }

  log(...values: unknown[]): void {
    console.log('[BeforeDestroy]', ...values);
  }

  /** If a hook fails, the rest of its round is skipped; the page still reports that it has finished. */
  private async runAll(hooks: readonly BeforeDestroyHook[], autoClose: boolean): Promise<void> {
    try {
      for (const { name, fn } of hooks) {
        this.log(`${name} 执行`);
        await fn(autoClose);
      }
    } catch (error) {
      console.error('[BeforeDestroy]', error);
    }
  }

  private registerEventsAllPage(): void {
    this.bus.on(RoomViewEvent.classRoomBeforeDestroy, (roomEnd?: Partial<RoomEnd> | null) => {
      const { autoClose = false, trigger = '' } = roomEnd ?? { autoClose: true };
      this.log('trigger classRoomBeforeDestroy autoClose', autoClose);
      void this.execute({ autoClose, trigger });
    });
  }

  private registerEventsOnlyRoom(): void {
    this.log('registerEventsOnlyRoom');
    const registeredPaths = new Set<string>();
    let finishedPaths: string[] = [];
    this.bus.on(RoomViewEvent.classRoomRegisterName, (path: string) => void registeredPaths.add(path));
    this.bus.on(RoomViewEvent.classRoomDestroyed, ({ currentPathName, ...roomEnd }: FinishedPage) => {
      finishedPaths.push(currentPathName);
      this.log('pageNameQueue', currentPathName, finishedPaths, [...registeredPaths]);
      if (finishedPaths.length !== registeredPaths.size) return;
      finishedPaths = [];
      this.leaveRoom(roomEnd);
    });
  }

  private leaveRoom({ autoClose, trigger }: RoomEnd): void {
    this.log('trigger all classRoomDestroyed, trigger autoClose', trigger, autoClose);
    if (ROOM_CHANGES.includes(trigger)) {
      this.bus.emit(RoomViewEvent.canGoClassRoom, trigger);
    } else if (autoClose) {
      this.log('trigger all ExitClassRoom');
      this.exitClassRoom();
    }
  }
}
