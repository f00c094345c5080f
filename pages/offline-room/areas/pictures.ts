/** Pictures for lessons whose theme has none of its own. */
import type { LectureLoadState } from './load-state';
import classOver from './pictures/class-over.svg';
import justComing from './pictures/just-coming.svg';
import loadFail from './pictures/load-fail.svg';
import loading from './pictures/loading-courseware.svg';
import stopLiving from './pictures/stop-living.svg';

export { default as teacherPicture } from './pictures/teacher.svg';

export const pictures: Record<LectureLoadState['picture'], string> = {
  'loading-courseware': loading,
  'just-coming': justComing,
  'stop-living': stopLiving,
  'class-over': classOver,
  'load-fail': loadFail,
};
