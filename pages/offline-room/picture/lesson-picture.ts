/** Where the lesson's film is seen: the courseware and the teacher are two parts of one picture. */
import type { FrameRenderer } from '../../../src/bridge/page/media/player-engine';
import { copyPart, type Part, showVideo, WHOLE_PICTURE } from '../../kit/film-picture';
import type { OfflineRoomHost } from '../host';
import type { createCommonData } from '../lesson/common-data';
import type { LayoutConfigReader } from '../lesson/layout';
import { ClipHoles } from './clip-holes';
import { NativeWindows } from './native-windows';

interface Dependencies {
  host: OfflineRoomHost;
  lesson: ReturnType<typeof createCommonData>;
  layout: LayoutConfigReader;
  isDrawnByClient: boolean;
}

const numbersOf = (text?: string | null) => (text ?? '').split(',').filter(Boolean).map(Number);

export function createPicturePlacement({ host, lesson, layout, isDrawnByClient }: Dependencies) {
  const ClipHoleManager = new ClipHoles(isDrawnByClient);
  const D3DRenderHelper = new NativeWindows({
    methods: host.invokeMethod,
    isDrawnByClient,
    holes: ClipHoleManager,
    colours: {
      course: layout.getCourseUi()['background-color'],
      room: layout.getRoomUi()['background-color'],
    },
  });

  /**
   * Returns the windows into which the client draws the film, or `show`, which places the player's video in the page. A
   * player without a video element, such as a native one, gets renderers for its frames.
   */
  async function findDrawTarget() {
    const { lecture_rect, teacher_rect } = lesson.getScissorInfo();
    const [lectureCrop, teacherCrop] = [numbersOf(lecture_rect), numbersOf(teacher_rect)];
    const hasTeacher = layout.getTeacherAvatarUi().display === 'block';
    console.log('[CourseProgress]', 'Player-scissorInfo', lectureCrop, teacherCrop);
    if (isDrawnByClient) {
      return {
        d3d_config: await D3DRenderHelper.getD3DPosition({
          lecture: lectureCrop,
          teacher: teacherCrop,
          hasTeacher,
        }),
      };
    }
    if (!('element' in (host.QELPLAYER?.QelMediaPlayer.prototype ?? {}))) {
      const partsBySelector = {
        '#lbp-player': lectureCrop,
        ...(hasTeacher && { '#teacher-player': teacherCrop }),
      };
      return { renderpool: await createRenderers(partsBySelector) };
    }
    return {
      show(video: HTMLVideoElement): void {
        showVideo(document.querySelector<HTMLElement>('#lbp-player')!, video, partOf(lectureCrop), 'fill');
        if (hasTeacher)
          copyPart(document.querySelector('#teacher-player')!, video, partOf(teacherCrop), 'fill');
      },
    };
  }

  return { ClipHoleManager, findDrawTarget };
}

/** Lessons without a valid rectangle show the whole picture. */
function partOf([x = -1, y = -1, width = 0, height = 0]: number[]): Part {
  return x >= 0 && y >= 0 && width > 0 && height > 0 ? { x, y, width, height } : WHOLE_PICTURE;
}

/** Loads the renderer only here, because the client's own player needs none. */
async function createRenderers(partsBySelector: Record<string, number[]>): Promise<FrameRenderer[]> {
  const { createYuvRenderer } = await import('../../room/renderer/yuv-renderer');
  try {
    return Object.entries(partsBySelector).map(([selector, scissor]) => {
      const $canvas = document.createElement('canvas');
      document.querySelector(selector)!.replaceChildren($canvas);
      return createYuvRenderer({ $canvas, scissor, dpr: devicePixelRatio });
    });
  } catch (error) {
    // Without WebGL the lesson has at least its sound.
    console.error('[getRenderPool]', error);
    return [];
  }
}
