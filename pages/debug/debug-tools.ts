import { onBeforeUnmount, ref } from 'vue';
import type {
  CollectionCommand,
  DebugPlace,
  TargetViewInfo,
  TargetWindowInfo,
} from '../../src/vocabulary/contracts/devtools';
import { ShellPageBridge } from '../kit/shell-page-bridge';

const REFRESH_MS = 3000;

/** Follows the window that the tools are about, and does something to it. */
export function useDebugTools() {
  const bridge = new ShellPageBridge();
  const target = ref<Partial<TargetWindowInfo>>({});
  const views = ref<TargetViewInfo[]>([]);
  /** Taken out of the window by this page. */
  const removed = ref<TargetViewInfo[]>([]);
  const isCollecting = ref(false);

  const send = (operation: string, value: unknown = {}) =>
    void bridge.emitAction(`debug:${operation}`, value);
  const follow = <Value>(operation: string, show: (value: Value) => void) => {
    const __callback__ = `JsOnQefClientCall_${operation}`;
    bridge.onAction(__callback__, value => show(value as Value));
    return () => send(operation, { __callback__ });
  };
  const askForWindow = follow<Partial<TargetWindowInfo>>('getCurrentBw', now => (target.value = now));
  const askForViews = follow<TargetViewInfo[]>('getCurrentBv', now => (views.value = now));
  const refresh = () => {
    askForWindow();
    askForViews();
  };
  refresh();
  const timer = setInterval(refresh, REFRESH_MS);
  onBeforeUnmount(() => clearInterval(timer));

  return {
    target,
    views,
    removed,
    isCollecting,
    close: () => send('closeSelf'),
    open: (place: DebugPlace) => send('openPath', place),
    toggleWindowConsole: () => send('toggleBwDevTool'),
    toggleConsole: ({ id }: TargetViewInfo) => send('toggleBvDevTool', { id }),
    raise({ id }: TargetViewInfo) {
      send('setTop', { id });
      askForViews();
    },
    resize: ({ id }: TargetViewInfo, bounds: unknown) => send('setBounds', { id, bounds }),
    remove(view: TargetViewInfo) {
      send('removeBv', { id: view.id });
      removed.value.push(view);
      askForViews();
    },
    restore(view: TargetViewInfo) {
      send('addBv', { id: view.id });
      removed.value = removed.value.filter(({ id }) => id !== view.id);
      askForViews();
    },
    toggleCollection() {
      const type: CollectionCommand = isCollecting.value ? 'stop' : 'start';
      send('collect_perf', { type });
      isCollecting.value = !isCollecting.value;
    },
  };
}
