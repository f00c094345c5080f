import { onBeforeUnmount, ref } from 'vue';
import type {
  CollectionCommand,
  DebugPlace,
  debugMessages,
  TargetViewInfo,
  TargetWindowInfo,
  ViewBounds,
} from '../../src/vocabulary/contracts/devtools';
import { ShellPageBridge } from '../kit/shell-page-bridge';

const REFRESH_MS = 3000;

/** One channel for all answers to a question that is asked again and again. */
interface Answers {
  JsOnQefClientCall_getCurrentBw(now: Partial<TargetWindowInfo>): void;
  JsOnQefClientCall_getCurrentBv(now: TargetViewInfo[]): void;
}

/** Follows the window that the tools are about, and does something to it. */
export function useDebugTools() {
  const bridge = new ShellPageBridge<Answers, typeof debugMessages>();
  const target = ref<Partial<TargetWindowInfo>>({});
  const views = ref<TargetViewInfo[]>([]);
  /** Taken out of the window by this page. */
  const removed = ref<TargetViewInfo[]>([]);
  const isCollecting = ref(false);

  const send: typeof bridge.emitAction = (...call) => bridge.emitAction(...call);
  bridge.onAction('JsOnQefClientCall_getCurrentBw', now => {
    target.value = now;
  });
  bridge.onAction('JsOnQefClientCall_getCurrentBv', now => {
    views.value = now;
  });
  const askForViews = () =>
    void send('debug:getCurrentBv', { __callback__: 'JsOnQefClientCall_getCurrentBv' });
  const refresh = () => {
    void send('debug:getCurrentBw', { __callback__: 'JsOnQefClientCall_getCurrentBw' });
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
    close: () => send('debug:closeSelf'),
    open: (place: DebugPlace) => send('debug:openPath', place),
    toggleWindowConsole: () => send('debug:toggleBwDevTool'),
    toggleConsole: ({ id }: TargetViewInfo) => send('debug:toggleBvDevTool', { id }),
    raise({ id }: TargetViewInfo) {
      send('debug:setTop', { id });
      askForViews();
    },
    resize: ({ id }: TargetViewInfo, bounds: ViewBounds) => send('debug:setBounds', { id, bounds }),
    remove(view: TargetViewInfo) {
      send('debug:removeBv', { id: view.id });
      removed.value.push(view);
      askForViews();
    },
    restore(view: TargetViewInfo) {
      send('debug:addBv', { id: view.id });
      removed.value = removed.value.filter(({ id }) => id !== view.id);
      askForViews();
    },
    toggleCollection() {
      const type: CollectionCommand = isCollecting.value ? 'stop' : 'start';
      send('debug:collect_perf', { type });
      isCollecting.value = !isCollecting.value;
    },
  };
}
