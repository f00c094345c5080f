import { onMounted, onUnmounted, type Ref } from 'vue';
import { ContainerSignalType } from '../../src/vocabulary';
import type { RoomClient } from './hosts';

interface ContainerPeriod {
  name: string;
  wantAction: number;
}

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

  const follow = ({ name, wantAction }: ContainerPeriod) => {
    if (wantAction === Close) open.delete(name);
    if (wantAction !== Bootstrap && wantAction !== Update) return;
    open.add(name);
    place(name);
  };

  const placeAll = () => open.forEach(place);
  const resize = new ResizeObserver(placeAll);

  onMounted(() => {
    if (board.value) resize.observe(board.value);
    client?.invokeMethod.watchSignalContainerChange(follow);
  });
  onUnmounted(() => resize.disconnect());
}
