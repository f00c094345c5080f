import { onMounted, onUnmounted, type Ref } from 'vue';
import { ContainerPeriod, ContainerSignalType } from '../../src/vocabulary';
import type { ContainerPeriodInfo } from '../../src/vocabulary/contracts/second-generation';
import type { RoomClient } from './hosts';

const { Bootstrap, Update, Close } = ContainerSignalType;

/** Courseware runs in views of its own, which lie over the board for as long as they are open. */
export function useCoursePlace(client: RoomClient | undefined, board: Ref<HTMLElement | undefined>): void {
  const open = new Set<string>();

  const place = (name: string) => {
    if (!board.value) return;
    const { x, y, width, height } = board.value.getBoundingClientRect();
    const [left, top] = [Math.ceil(x), Math.ceil(y)];
    const bounding = {
      x: left,
      y: top,
      width: Math.floor(x + width) - left,
      height: Math.floor(y + height) - top,
    };
    void client?.bvManager.updateBrowserView({ name, bounding });
  };

  const follow = ({ name, wantAction, status }: ContainerPeriodInfo) => {
    if (wantAction === Close) open.delete(name);
    if (wantAction !== Bootstrap && wantAction !== Update) return;
    open.add(name);
    place(name);
    // What the teacher shows last lies on top; a reset may have brought the room there.
    if (status === ContainerPeriod.beforeSignal) void client?.bvManager.setTopBrowserView(name);
  };

  const placeAll = () => open.forEach(place);
  const resize = new ResizeObserver(placeAll);

  onMounted(() => {
    if (board.value) resize.observe(board.value);
    client?.invokeMethod.watchSignalContainerChange(follow);
  });
  onUnmounted(() => resize.disconnect());
}
