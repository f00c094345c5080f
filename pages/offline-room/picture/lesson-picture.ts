/** Where the lesson's film is seen: the courseware and the teacher are two parts of one picture. */
import type { OfflineRoomHost } from '../host';
import type { createCommonData } from '../lesson/common-data';
import type { LayoutConfigReader } from '../lesson/layout';
import { ClipHoles } from './clip-holes';
import { NativeWindows } from './native-windows';
import { createYuvRenderer, type YuvRenderer } from './yuv-renderer';

interface Needs {
  host: OfflineRoomHost;
  lesson: ReturnType<typeof createCommonData>;
  layout: LayoutConfigReader;
  isDrawnByClient: boolean;
}

/** Until the first picture comes, the room is seen behind the canvas instead of a black box. */
const NOTHING = [0, 0, 0, 0] as const;
const numbersOf = (text = '') => text.split(',').filter(Boolean).map(Number);

export function createPicture({ host, lesson, layout, isDrawnByClient }: Needs) {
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
  /** Kept for as long as the page lives, so that a restarted player goes on drawing. */
  let renderers: YuvRenderer[] = [];

  /** Returns where the player draws: into windows of the client, or with renderers of this page. */
  async function findDrawTarget() {
    const { lecture_rect, teacher_rect } = lesson.getScissorInfo();
    const [lecture, teacher] = [numbersOf(lecture_rect), numbersOf(teacher_rect)];
    const hasTeacher = layout.getTeacherAvatarUi().display === 'block';
    console.log('[CourseProgress]', 'Player-scissorInfo', lecture, teacher);
    if (isDrawnByClient) {
      return { d3d_config: await D3DRenderHelper.getD3DPosition({ lecture, teacher, hasTeacher }) };
    }
    if (renderers.length === 0) renderers = createRenderers(lecture, hasTeacher ? teacher : undefined);
    return { renderpool: renderers };
  }

  return { ClipHoleManager, findDrawTarget };
}

function createRenderers(lecture: number[], teacher: number[] | undefined): YuvRenderer[] {
  const look = { dpr: devicePixelRatio, backgroundColor: NOTHING };
  try {
    const renderers = [createYuvRenderer({ $canvas: '#lbp-player', scissor: lecture, ...look })];
    if (teacher) renderers.push(createYuvRenderer({ $canvas: '#teacher-player', scissor: teacher, ...look }));
    return renderers;
  } catch (error) {
    console.error('[getRenderPool]', error);
    return [];
  }
}
