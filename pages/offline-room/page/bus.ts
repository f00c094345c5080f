/** What the parts of this page tell each other. */
import type { LectureLoadState } from '../areas/load-state';

export interface RoomBusEvents {
  /** null: the lesson plays, and nothing lies over it. */
  CHANGE_PLAY_STATUS: LectureLoadState | null;
  SHOW_COURSE_PROGRESS: boolean;
  KEJIAN_REFRESH: undefined;
  TEACHER_VIDEO_REFRESH: undefined;
  INIT_PLAYER: undefined;
}
type Event = keyof RoomBusEvents;
type Handler<Name extends Event> = (payload: RoomBusEvents[Name]) => void;

export class PageBus {
  private readonly handlers = new Map<Event, Handler<never>[]>();

  on<Name extends Event>(event: Name, handler: Handler<Name>): void {
    this.handlers.set(event, [...(this.handlers.get(event) ?? []), handler]);
  }

  emit<Name extends Event>(
    event: Name,
    ...[payload]: undefined extends RoomBusEvents[Name] ? [] : [RoomBusEvents[Name]]
  ): void {
    for (const handler of this.handlers.get(event) ?? []) handler(payload as never);
  }

  /** Ends all that listen for the event. */
  off(event: Event): void {
    this.handlers.delete(event);
  }
}
