import { createApp } from 'vue';
import { growWithWindow } from '../../kit/grow-with-window';
import { ignoreStrayClicks } from '../../kit/stray-clicks';
import '../../kit/theme.css';
import { GLOBAL_BUS } from '../page-bus';
import { VERSION_CODE } from '../page-query';
import type { RoomKind } from '../widgets/toast';
import LessonPage from './LessonPage.vue';

type ScreenConfig = InstanceType<typeof LessonPage>['$props']['screenConfig'];

export function openLesson(screenConfig: ScreenConfig): void {
  const PLAYER_TYPE: RoomKind = 2;
  // Scripts of the service can read these globals.
  Object.assign(globalThis, {
    ...{ GLOBAL_BUS, IS_PLAYER: true, VERSION_CODE, PLAYER_TYPE, screenConfig },
    /** Courses for `SubjectSlider`. */
    recommendList: null,
  });
  growWithWindow();
  ignoreStrayClicks();
  createApp(LessonPage, { screenConfig }).mount('#app');
}
