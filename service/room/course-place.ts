import { onMounted, onUnmounted, ref } from 'vue';
import { ContainerPeriod, ContainerSignalType } from '../../src/vocabulary';
import type { ContainerPeriodInfo } from '../../src/vocabulary/contracts/second-generation';
import type { RoomClient } from './hosts';

const { Bootstrap, Update, Close } = ContainerSignalType;
const COURSEWARE = /^(courseContainer|CODE_\d+)$/;

/** The student has to answer the room first. */
export const isRoomAsking = ref(false);
/** While the room asks, it is clear where the lesson lies below it: a child who sees an empty board believes it lost. */
export const isLessonBelow = ref(false);

/** Courseware runs in views of its own, which lie on the board for as long as they are open. */
export function useCoursePlace(
  client: RoomClient | undefined,
  findBoard: () => HTMLElement | undefined,
  { isLive = false } = {},
): void {
  const open = new Set<string>();

  const place = (name: string) => {
    const board = findBoard();
    if (!board) return;
    const { left, top, right, bottom } = board.getBoundingClientRect();
    // Inside the board's wooden frame, and a little over it: else some zooms leave a line of the board between them.
    const frame = board.clientLeft - 1;
    const [x, y] = [Math.round(left + frame), Math.round(top + frame)];
    const bounding = { x, y, width: Math.round(right - frame) - x, height: Math.round(bottom - frame) - y };
    void client?.bvManager.updateBrowserView({ name, bounding });
  };

  const follow = ({ name, wantAction, status }: ContainerPeriodInfo) => {
    if (wantAction === Close) open.delete(name);
    if (wantAction !== Bootstrap && wantAction !== Update) return;
    open.add(name);
    place(name);
    // What the teacher shows last lies on top; a reset may have brought the room there.
    if (status === ContainerPeriod.beforeSignal) void client?.bvManager.setTopBrowserView(name);
    // Courseware that has loaded comes up by itself.
    if (isRoomAsking.value) void client?.bvManager.setTopBrowserView('room');
  };

  const placeAll = () => open.forEach(place);
  const resize = new ResizeObserver(placeAll);

  /** A live class goes on while its page loads anew, which hears nothing of what opens meanwhile. */
  async function findOpen({ bvManager }: RoomClient): Promise<void> {
    const { data: names } = (await bvManager.getBrowserViews()) as { data?: Map<number, string> };
    for (const name of names?.values() ?? []) if (COURSEWARE.test(name)) open.add(name);
    placeAll();
    // The page before may have been asking, in front of them.
    if (!isRoomAsking.value) void bvManager.setBottomBrowserView('room');
  }

  onMounted(() => {
    resize.observe(findBoard()!);
    client?.invokeMethod.watchSignalContainerChange(follow);
    if (client && isLive) void findOpen(client);
  });
  onUnmounted(() => resize.disconnect());
}
