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
  JsOnQefClientCall_getCurrentBw(targetWindow: Partial<TargetWindowInfo>): void;
  JsOnQefClientCall_getCurrentBv(views: TargetViewInfo[]): void;
}

/** The window that is being debugged, its views, and what can be done to them. */
export function useDebugTools() {
  const bridge = new ShellPageBridge<Answers, typeof debugMessages>();
  const targetWindow = ref<Partial<TargetWindowInfo>>({});
  const views = ref<TargetViewInfo[]>([]);
  /** Views that this page has taken out of the window. */
  const removedViews = ref<TargetViewInfo[]>([]);
  const isCollecting = ref(false);

  const send: typeof bridge.emitAction = (...call) => bridge.emitAction(...call);
  bridge.onAction('JsOnQefClientCall_getCurrentBw', newTargetWindow => {
    targetWindow.value = newTargetWindow;
  });
  bridge.onAction('JsOnQefClientCall_getCurrentBv', newViews => {
    views.value = newViews;
  });
  const requestViews = () =>
    void send('debug:getCurrentBv', { __callback__: 'JsOnQefClientCall_getCurrentBv' });
  const refresh = () => {
    void send('debug:getCurrentBw', { __callback__: 'JsOnQefClientCall_getCurrentBw' });
    requestViews();
  };
  refresh();
  const timer = setInterval(refresh, REFRESH_MS);
  onBeforeUnmount(() => clearInterval(timer));

  return {
    targetWindow,
    views,
    removedViews,
    isCollecting,
    close: () => send('debug:closeSelf'),
    open: (place: DebugPlace) => send('debug:openPath', place),
    toggleWindowConsole: () => send('debug:toggleBwDevTool'),
    toggleConsole: ({ id }: TargetViewInfo) => send('debug:toggleBvDevTool', { id }),
    raise({ id }: TargetViewInfo) {
      send('debug:setTop', { id });
      requestViews();
    },
    resize: ({ id }: TargetViewInfo, bounds: ViewBounds) => send('debug:setBounds', { id, bounds }),
    remove(view: TargetViewInfo) {
      send('debug:removeBv', { id: view.id });
      removedViews.value.push(view);
      requestViews();
    },
    restore(view: TargetViewInfo) {
      send('debug:addBv', { id: view.id });
      removedViews.value = removedViews.value.filter(({ id }) => id !== view.id);
      requestViews();
    },
    toggleCollection() {
      const type: CollectionCommand = isCollecting.value ? 'stop' : 'start';
      send('debug:collect_perf', { type });
      isCollecting.value = !isCollecting.value;
    },
  };
}
