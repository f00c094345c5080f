/** The overlays of an AI class: a view that stays, and one for the catalogue while it is open. */
import { onMounted } from 'vue';
import {
  type AiUIInjectMessage,
  COMMON_UI_ON_PAGE,
  COMMON_UI_ON_ROOM,
} from '../../pages/overlays/ai/vocabulary';
import type { RoomClient } from './hosts';

/** The client's number for its page with the overlays. */
const OVERLAY_PAGE = 9993;
const STAYING = 'AI_COMMON_UI';
const CATALOGUE = 'AI_COMMON_UI_MENU';
const NO_SIZE = { x: 0, y: 0, width: 0, height: 0 };

interface View {
  id: number;
  name: string;
}
/** What the overlays ask of the room on the student's behalf. `jump` returns whether the lesson has jumped. */
interface Wishes {
  jump(item: { startTime?: number; interactId?: number }): boolean;
  again(): void;
  leave(): void;
  /** An overlay has closed, by itself or by the student's click. */
  closed(type: string): void;
}

export function useAiOverlays(client: RoomClient | undefined, wishes: Wishes) {
  let staying: Promise<View> | undefined;

  async function open(name: string, page = ''): Promise<View> {
    const { invokeMethod, bvManager } = client!;
    const fronts = (await invokeMethod.executeMethod('getLocalFEResource')) as {
      sourceType: number;
      path: string;
    }[];
    const { path } = fronts.find(({ sourceType }) => sourceType === OVERLAY_PAGE)!;
    const url = `${path}/common-ui.html${page}`;
    const { data } = await bvManager.createBrowserView({ name, url, bounding: NO_SIZE, type: 'UIBV' });
    const view = { name, id: data!.id! };
    tell(view, { type: 'detect' });
    return view;
  }

  function tell(view: View, message: AiUIInjectMessage): void {
    const code = `UIInject(${JSON.stringify({ ...view, ...message })})`;
    void client!.bvManager.executeJavaScript({ ...view, code });
  }

  /** The view that stays. If it was lost, a new one is opened. */
  async function stayingView(): Promise<View> {
    const { data } = await client!.bvManager.getBrowserViewInfo({ name: STAYING });
    if (!data) staying = open(STAYING);
    return staying!;
  }

  const answering = (event: string, act: (data: never) => unknown) =>
    client!.invokeEmitOn.on(event, data => data.__callback__?.(act(data as never)));

  onMounted(() => {
    if (!client) return;
    staying = open(STAYING);
    answering(COMMON_UI_ON_ROOM.COMMON_UI_CLOSE, ({ name }: { name: string }) => {
      wishes.closed(name);
      return true;
    });
    answering(COMMON_UI_ON_ROOM.MENU_CHANGE, wishes.jump);
    answering(COMMON_UI_ON_ROOM.CLASSOVER_ALIGN, () => {
      wishes.again();
      return true;
    });
    answering(COMMON_UI_ON_ROOM.CLASSOVER_EXIT, () => {
      wishes.leave();
      return true;
    });
  });

  return {
    async show(message: AiUIInjectMessage): Promise<void> {
      if (staying) tell(await stayingView(), message);
    },
    async showMenu(params: object): Promise<void> {
      if (!client) return;
      // The catalogue's view may still be there, without a size: the student's reset key leaves it so.
      const { data } = await client.bvManager.getBrowserViewInfo({ name: CATALOGUE });
      const view = data ? { name: CATALOGUE, id: data.id } : await open(CATALOGUE, '#/menu');
      tell(view, { type: 'Menu', params });
    },
    /** The catalogue follows the lesson. */
    follow(place: { currDuration: number; currentInteractId?: number }): void {
      client?.invokeEmitOn.emit(COMMON_UI_ON_PAGE.SET_MENU_ACTIVE_INFO, place);
    },
  };
}
