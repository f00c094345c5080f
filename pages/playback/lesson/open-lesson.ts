import { createApp } from 'vue';
import { growWithWindow } from '../../kit/grow-with-window';
import { ignoreStrayClicks } from '../../kit/stray-clicks';
import '../../kit/theme.css';
import { GLOBAL_BUS } from '../page-bus';
import { VERSION_CODE } from '../page-query';
import type { PlayerType } from '../widgets/toast';
import LessonPage from './LessonPage.vue';

type ScreenConfig = InstanceType<typeof LessonPage>['$props']['screenConfig'];

export function openLesson(screenConfig: ScreenConfig): void {
  const PLAYER_TYPE: PlayerType = 2;
  // `UpdatePrompt` reads `IS_PLAYER`. The others are only for scripts of the service.
  const globals = {
    GLOBAL_BUS,
    IS_PLAYER: true,
    VERSION_CODE,
    PLAYER_TYPE,
    screenConfig,
    recommendList: null,
  };
  Object.assign(globalThis, globals);
  growWithWindow();
  ignoreStrayClicks();
  createApp(LessonPage, { screenConfig }).mount('#app');
}
