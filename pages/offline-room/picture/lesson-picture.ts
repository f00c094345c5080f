/** Where the lesson's film is seen: the courseware and the teacher are two parts of one picture. */
import { EV2ClientHandle } from '../host';
import { CommonData, isDrawnByClient, layout } from '../room';
import { ClipHoles } from './clip-holes';
import { NativeWindows } from './native-windows';
import { createYuvRenderer, type YuvRenderer } from './yuv-renderer';

export const ClipHoleManager = new ClipHoles(isDrawnByClient);

const D3DRenderHelper = new NativeWindows({
  methods: EV2ClientHandle.invokeMethod,
  isDrawnByClient,
  holes: ClipHoleManager,
  colours: {
    course: layout.getCourseUi()['background-color'],
    room: layout.getRoomUi()['background-color'],
  },
});

const numbersOf = (text = '') => text.split(',').filter(Boolean).map(Number);

/** What the player is told of it. */
export async function findPicture() {
  const { lecture_rect, teacher_rect } = CommonData.getScissorInfo();
  const [lecture, teacher] = [numbersOf(lecture_rect), numbersOf(teacher_rect)];
  const hasTeacher = layout.getTeacherAvatarUi().display === 'block';
  console.log('[CourseProgress]', 'Player-scissorInfo', lecture, teacher);
  if (isDrawnByClient) {
    return { d3d_config: await D3DRenderHelper.getD3DPosition({ lecture, teacher, hasTeacher }) };
  }
  return { renderpool: getRenderPool(lecture, hasTeacher ? teacher : undefined) };
}

/** A canvas keeps its renderer: a player that starts anew draws on. */
let pool: YuvRenderer[] = [];

function getRenderPool(lecture: number[], teacher: number[] | undefined): YuvRenderer[] {
  if (pool.length > 0) return pool;
  try {
    const dpr = devicePixelRatio;
    pool = [createYuvRenderer({ $canvas: '#lbp-player', scissor: lecture, dpr })];
    if (teacher) pool.push(createYuvRenderer({ $canvas: '#teacher-player', scissor: teacher, dpr }));
  } catch (error) {
    console.error('[getRenderPool]', error);
    pool = [];
  }
  return pool;
}
