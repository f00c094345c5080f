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

/** Each request is repeated, so it names a fixed channel for its replies. */
interface Answers {
  JsOnQefClientCall_getCurrentBw(now: Partial<TargetWindowInfo>): void;
  JsOnQefClientCall_getCurrentBv(now: TargetViewInfo[]): void;
}

/** The window that is being debugged, its views, and what can be done to them. */
export function useDebugTools() {
  const bridge = new ShellPageBridge<Answers, typeof debugMessages>();
  const target = ref<Partial<TargetWindowInfo>>({});
  const views = ref<TargetViewInfo[]>([]);
  /** Views that this page has taken out of the window. */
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
