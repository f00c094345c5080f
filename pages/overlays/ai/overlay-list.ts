/** The overlays that lie over the lesson, at most one of a type. */
import { computed, nextTick, ref, watch } from 'vue';
import { deepClone, reportClose } from './ask-room';
import type { OverlayHost } from './host';
import { overlayLog } from './logger';
import type { OwnView } from './own-view';
import {
  type AiUIInjectMessage,
  CLOSE_DELAY,
  COMMON_UI_ON_PAGE,
  isOverlayType,
  type OverlayType,
} from './vocabulary';

export interface OverlayEntry {
  key: number;
  /** The key of the component that shows this overlay. If an overlay of the same type is still open, its component is kept. */
  componentKey: number;
  /** The room page may keep a closed overlay in the list. */
  isClosed?: boolean;
  name: OverlayType;
  options: { isShow?: boolean; [option: string]: unknown };
}

const wait = (durationMs: number) => new Promise(resolve => setTimeout(resolve, durationMs));
const waitUntilClosed = (name: OverlayType) => wait(name === 'Menu' ? CLOSE_DELAY.Menu : 0);
const isWaitingScreen = (name: unknown) => name === 'Loading' || name === 'Abnormal';
/** The two waiting screens replace one another. */
const isSameKind = (type: unknown, otherType: unknown) =>
  type === otherType || (isWaitingScreen(type) && isWaitingScreen(otherType));

export function createOverlayList(host: OverlayHost, view: OwnView) {
  const currentComponentList = ref<OverlayEntry[]>([]);
  const hasVisibleOverlay = computed(() => currentComponentList.value.some(({ isClosed }) => !isClosed));
  let isResizing = false;
  let lastKey = 0;

  const remove = (shouldRemove: (entry: OverlayEntry) => boolean) => {
    currentComponentList.value = currentComponentList.value.filter(entry => !shouldRemove(entry));
  };

  function inject(message: AiUIInjectMessage | string): void {
    const { type, params } = view.readMessage(message);
    if (!isOverlayType(type)) return;
    lastKey = Math.max(Date.now(), lastKey + 1);
    const isOpen = ({ name, options }: OverlayEntry) => name === type && options.isShow !== false;
    const { componentKey } = currentComponentList.value.find(isOpen) ?? { componentKey: lastKey };
    remove(({ name }) => isSameKind(name, type));
    currentComponentList.value.push({ key: lastKey, componentKey, name: type, options: { ...params } });
  }

  /** Closes an overlay, and removes it from the list if the room page allows it. */
  async function close({ key, name, options }: OverlayEntry): Promise<void> {
    options.isShow = false;
    await waitUntilClosed(name);
    overlayLog.info('onClose', key);
    if (!(await reportClose(host, { name, options: deepClone(options) }))) {
      for (const entry of currentComponentList.value) if (entry.key === key) entry.isClosed = true;
      return;
    }
    remove(entry => entry.key === key);
    const remainingNames = currentComponentList.value.map(entry => entry.name);
    overlayLog.info(`[COMMON_UI_CLOSE] emit 回调，关闭成功 name = ${name} target`, remainingNames);
  }

  async function closeForRoom(type: unknown): Promise<void> {
    overlayLog.info(`[room 通知 common-ui] 关闭 ${type}`);
    const entriesToRemove = currentComponentList.value.filter(({ name }) => isSameKind(name, type));
    if (type === 'Menu') {
      for (const { options } of entriesToRemove) options.isShow = false;
      await wait(CLOSE_DELAY.Menu);
    }
    remove(({ key }) => entriesToRemove.some(entry => entry.key === key));
  }

  function reset(): void {
    currentComponentList.value = [];
    void host.bvManager.setMiniSizeBrowserView(view.pageInfo);
  }

  /** Makes one change after the other, until the view has the size that the list needs by then. */
  async function resize(): Promise<void> {
    if (isResizing) return;
    isResizing = true;
    await nextTick();
    let isLarge: boolean;
    do {
      isLarge = hasVisibleOverlay.value;
      await (isLarge ? view.grow() : view.shrink());
    } while (isLarge !== hasVisibleOverlay.value);
    isResizing = false;
  }

  watch(
    () => currentComponentList.value.length,
    length => overlayLog.info('[common] 当前容器组件个数发生变化 length = ', length),
  );
  watch(hasVisibleOverlay, resize);
  host.invokeEmitOn.on(COMMON_UI_ON_PAGE.CLOSE, data => void closeForRoom(data?.name));

  return { currentComponentList, inject, close, reset };
}
