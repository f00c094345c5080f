/**
 * The overlays of a live lesson. The teacher's signals and the student's buttons open them. This page answers what
 * they ask of the room, such as an upload or a sound.
 */
import { onMounted } from 'vue';
import { startRoomLayer } from '../../pages/room/plugin';
import { RoomBusEvent } from '../../pages/room/vocabulary/bus-events';
import { sourceType } from '../../pages/room/vocabulary/class-data';
import { HybridActionName } from '../../pages/room/vocabulary/hybrid-actions';
import { CommonUIEvent, type CommonUIType } from '../../pages/room/vocabulary/overlays';
import { RoomViewEvent } from '../../pages/room/vocabulary/view-events';
import type { PageDialogOptions } from '../../src/bridge/page/room/native-ui';
import type { OverlaySignal } from '../class/overlay-signals';
import { request } from '../home/service';
import type { RoomFacts } from '../room-facts';
import type { RoomClient } from './hosts';

const ON = 1;
/** What the service has switched on for this class. */
const SWITCHES = [
  { name: 'isNewLabelResult', status: ON },
  { name: 'AIAccompany', status: ON },
];
/**
 * Overlays of which only one is open at a time, so that a new one replaces the one before: a child has one camera, and
 * reads one reminder at a time.
 */
const ONE_AT_A_TIME: Partial<Record<OverlaySignal['open'], CommonUIType>> = {
  cameraUpload: 'CameraUpload',
  aiTipsShow: 'AiTips',
};
const OWN_GROUP_ID = 2;
const USES_THEMES = 1;

/** A question from another page of the window; an answer goes back to it alone. */
interface OverlayRequest {
  __callback__?(answer: unknown): void;
  [field: string]: unknown;
}

export function useLiveOverlays(
  { lessonId, courseId, classmates, liveRoomId, theme }: RoomFacts,
  client: RoomClient | undefined,
) {
  if (!client)
    return { open: () => {}, showResult: () => {}, askForHelp: () => {}, beforeDestroy: undefined };
  const { CommonData, invokeEmitOn, bvManager, clientUI } = client;
  CommonData.setSwitchConfig(SWITCHES);
  CommonData.setInit({ switchConfig: SWITCHES });
  CommonData.setGroupId(OWN_GROUP_ID);
  CommonData.setScoreStatus(ON);
  CommonData.setPreloadingData({ skinsDownloadType: theme ? USES_THEMES : 0 });
  const { overlays, beforeDestroy, themes } = startRoomLayer();
  const { skinInClass, skinDownload, skinInClassCurrency, aiBanXue } = sourceType;
  const whenThemesLoaded = themes.getConfigJSON({
    useSwitchControl: true,
    sourceTypes: [skinInClass, skinDownload, skinInClassCurrency, aiBanXue],
    primaryKey: liveRoomId,
  });
  const student = classmates[0]!;

  async function open({ open: overlayName, record }: OverlaySignal): Promise<void> {
    await whenThemesLoaded;
    for (const view of overlays.commonUIHub.singleTransientInstance)
      if (view.type === ONE_AT_A_TIME[overlayName] && !view.isDestoryed) void view.destroy();
    const params = { studentName: student.name, ...record };
    if (overlayName === 'cameraUpload') {
      await overlays.cameraUpload(params, photo => {
        if ((photo as { status: number }).status === 0) overlays.toast('照片已经交给老师');
      });
    } else if (overlayName === 'screenShotAnimation') await overlays.screenShotAnimation(await drawPicture());
    else await overlays[overlayName](params as never);
  }

  /** Draws a board with the lesson's title: the picture that the student can keep. */
  async function drawPicture(): Promise<string> {
    const canvas = Object.assign(document.createElement('canvas'), { width: 640, height: 360 });
    const context = canvas.getContext('2d')!;
    context.fillStyle = '#245c4a';
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.fillStyle = '#f3fbf7';
    context.font = '48px sans-serif';
    context.textAlign = 'center';
    context.fillText(document.querySelector('.board h1')?.textContent ?? '', 320, 190);
    return canvas.toDataURL('image/jpeg').split(',')[1]!;
  }

  /** Reloads all courseware: every view that is neither the room nor an overlay. */
  async function reloadCourseware(): Promise<void> {
    const { data } = (await bvManager.getBrowserViews()) as { data?: Map<number, string> };
    const coursewareNames = [...(data?.values() ?? [])].filter(
      name => !/^(room|helpCenter|COMMON_UI)/.test(name),
    );
    for (const name of coursewareNames) void bvManager.executeJavaScript({ name, code: 'location.reload()' });
    overlays.toast('课件已经刷新');
  }

  async function uploadPhoto({ imgBaseString }: OverlayRequest): Promise<unknown> {
    try {
      return { errNo: 0, data: await request('room/photo', { lessonId, picture: imgBaseString }) };
    } catch (error) {
      return { errNo: 1, errStr: (error as Error).message };
    }
  }

  const answers: Record<string, (request: OverlayRequest) => unknown> = {
    [CommonUIEvent.commonUiPlayAudio]: ({ url }) => url && new Audio(url as string).play(),
    [HybridActionName.toast]: message => clientUI.toast(message as { msg: string }),
    [HybridActionName.dialog]: options => clientUI.dialog(options as PageDialogOptions),
    [HybridActionName.CameraOccupy]: () => ({}),
    [HybridActionName.uploadPhotoToCDN]: uploadPhoto,
    [HybridActionName.getBaseMixInfo]: () => ({ uid: student.uid, courseId, lessonId }),
    [HybridActionName.setMiniSizeBrowserView]: view => bvManager.setMiniSizeBrowserView(view as never),
    [HybridActionName.setDefaultSizeBrowserView]: view => bvManager.setDefaultSizeBrowserView(view as never),
    [RoomViewEvent.listenToEventBusChange]: ({ key }) =>
      key === RoomBusEvent.KEJIAN_REFRESH ? reloadCourseware() : undefined,
  };
  onMounted(() => {
    overlays.createCommonUiBv();
    for (const [name, answer] of Object.entries(answers)) {
      invokeEmitOn.on(name, async (overlayRequest: OverlayRequest = {}) => {
        const result = await answer(overlayRequest);
        overlayRequest.__callback__?.(result);
      });
    }
  });

  /** Shows the student the result, once the class has seen the solution. */
  async function showResult({
    interactId,
    solution,
  }: {
    interactId: number;
    solution: number;
  }): Promise<void> {
    const query = new URLSearchParams({
      lessonId,
      interactId: String(interactId),
      solution: String(solution),
    });
    await open(await request<OverlaySignal>(`room/result?${query}`));
  }

  const askForHelp = () => whenThemesLoaded.then(() => overlays.helpCenter());
  return { open, showResult, askForHelp, beforeDestroy };
}
