import { onMounted, onUnmounted, ref } from 'vue';
import { ContainerPeriod, ContainerSignalType } from '../../src/vocabulary';
import type { ContainerPeriodInfo } from '../../src/vocabulary/contracts/second-generation';
import type { RoomClient } from './hosts';

const { Bootstrap, Update, Close } = ContainerSignalType;
const COURSEWARE_NAME = /^(courseContainer|CODE_\d+)$/;

/** True while the room asks a question, which the student has to answer first. */
export const isRoomAsking = ref(false);
/**
 * True while the room asks with a lesson below it. The room is then transparent where the lesson is: a child who saw an
 * empty board would think that the lesson is lost.
 */
export const isLessonBelow = ref(false);

/** Keeps the views of open courseware on the board of the room's page. The client opens them with the size of a pixel. */
export function useCoursePlace(
  client: RoomClient | undefined,
  findBoard: () => HTMLElement | undefined,
  { isLive = false } = {},
): void {
  const openViewNames = new Set<string>();

  const placeView = (name: string) => {
    const board = findBoard();
    if (!board) return;
    const { left, top, right, bottom } = board.getBoundingClientRect();
    // Inside the board's wooden frame, and a little over it: else some zooms leave a line of the board between them.
    const frameWidth = board.clientLeft - 1;
    const [x, y] = [Math.round(left + frameWidth), Math.round(top + frameWidth)];
    const bounding = {
      x,
      y,
      width: Math.round(right - frameWidth) - x,
      height: Math.round(bottom - frameWidth) - y,
    };
    void client?.bvManager.updateBrowserView({ name, bounding });
  };

  const onContainerChange = ({ name, wantAction, status }: ContainerPeriodInfo) => {
    if (wantAction === Close) openViewNames.delete(name);
    if (wantAction !== Bootstrap && wantAction !== Update) return;
    openViewNames.add(name);
    placeView(name);
    // The courseware that the teacher shows last must lie on top, even if a reset has brought the room's view there.
    if (status === ContainerPeriod.beforeSignal) void client?.bvManager.setTopBrowserView(name);
    // Courseware comes to the front by itself when it has loaded: bring the room back over it.
    if (isRoomAsking.value) void client?.bvManager.setTopBrowserView('room');
  };

  const placeAll = () => openViewNames.forEach(placeView);
  const resizeObserver = new ResizeObserver(placeAll);

  /** Finds courseware that is open already. A live class goes on while its page reloads and misses what opens. */
  async function findOpenViews({ bvManager }: RoomClient): Promise<void> {
    const { data: names } = (await bvManager.getBrowserViews()) as { data?: Map<number, string> };
    for (const name of names?.values() ?? []) if (COURSEWARE_NAME.test(name)) openViewNames.add(name);
    placeAll();
    // The page before the reload may have been asking, with the room in front of the courseware.
    if (!isRoomAsking.value) void bvManager.setBottomBrowserView('room');
  }

  onMounted(() => {
    resizeObserver.observe(findBoard()!);
    client?.invokeMethod.watchSignalContainerChange(onContainerChange);
    if (client && isLive) void findOpenViews(client);
  });
  onUnmounted(() => resizeObserver.disconnect());
}
