/** The overlays of an AI class: a view that stays, and one for the catalogue while it is open. */
import { onMounted } from 'vue';
import {
  type AiUIInjectMessage,
  COMMON_UI_ON_PAGE,
  COMMON_UI_ON_ROOM,
} from '../../pages/overlays/ai/vocabulary';
import type { RoomClient } from './hosts';

/** The client's number for its page with the overlays. */
const OVERLAY_PAGE_TYPE = 9993;
const MAIN_VIEW = 'AI_COMMON_UI';
const CATALOGUE_VIEW = 'AI_COMMON_UI_MENU';
const NO_SIZE = { x: 0, y: 0, width: 0, height: 0 };

interface View {
  id: number;
  name: string;
}
/** What the overlays ask of the room on the student's behalf. `jump` returns whether the lesson has jumped. */
interface RoomActions {
  jump(item: { startTime?: number; interactId?: number }): boolean;
  restart(): void;
  leave(): void;
  /** An overlay has closed, by itself or by the student's click. */
  onClosed(type: string): void;
}

export function useAiOverlays(client: RoomClient | undefined, actions: RoomActions) {
  let whenMainViewOpen: Promise<View> | undefined;

  async function openView(name: string, route = ''): Promise<View> {
    const { invokeMethod, bvManager } = client!;
    const resources = (await invokeMethod.executeMethod('getLocalFEResource')) as {
      sourceType: number;
      path: string;
    }[];
    const { path } = resources.find(({ sourceType }) => sourceType === OVERLAY_PAGE_TYPE)!;
    const url = `${path}/common-ui.html${route}`;
    const { data } = await bvManager.createBrowserView({ name, url, bounding: NO_SIZE, type: 'UIBV' });
    const view = { name, id: data!.id! };
    sendTo(view, { type: 'detect' });
    return view;
  }

  function sendTo(view: View, message: AiUIInjectMessage): void {
    const code = `UIInject(${JSON.stringify({ ...view, ...message })})`;
    void client!.bvManager.executeJavaScript({ ...view, code });
  }

  /** The view that stays. If it was lost, a new one is opened. */
  async function getMainView(): Promise<View> {
    const { data } = await client!.bvManager.getBrowserViewInfo({ name: MAIN_VIEW });
    if (!data) whenMainViewOpen = openView(MAIN_VIEW);
    return whenMainViewOpen!;
  }

  const answerEvent = (eventName: string, handle: (data: never) => unknown) =>
    client!.invokeEmitOn.on(eventName, data => data.__callback__?.(handle(data as never)));

  onMounted(() => {
    if (!client) return;
    whenMainViewOpen = openView(MAIN_VIEW);
    answerEvent(COMMON_UI_ON_ROOM.COMMON_UI_CLOSE, ({ name }: { name: string }) => {
      actions.onClosed(name);
      return true;
    });
    answerEvent(COMMON_UI_ON_ROOM.MENU_CHANGE, actions.jump);
    answerEvent(COMMON_UI_ON_ROOM.CLASSOVER_ALIGN, () => {
      actions.restart();
      return true;
    });
    answerEvent(COMMON_UI_ON_ROOM.CLASSOVER_EXIT, () => {
      actions.leave();
      return true;
    });
  });

  return {
    async show(message: AiUIInjectMessage): Promise<void> {
      if (whenMainViewOpen) sendTo(await getMainView(), message);
    },
    async showMenu(params: object): Promise<void> {
      if (!client) return;
      // The catalogue's view may still be there, without a size: the student's reset key leaves it so.
      const { data } = await client.bvManager.getBrowserViewInfo({ name: CATALOGUE_VIEW });
      const view = data ? { name: CATALOGUE_VIEW, id: data.id } : await openView(CATALOGUE_VIEW, '#/menu');
      sendTo(view, { type: 'Menu', params });
    },
    /** The catalogue follows the lesson. */
    setPosition(position: { currDuration: number; currentInteractId?: number }): void {
      client?.invokeEmitOn.emit(COMMON_UI_ON_PAGE.SET_MENU_ACTIVE_INFO, position);
    },
  };
}
