import { createApp } from 'vue';
import { growWithWindow } from '../../kit/grow-with-window';
import { ignoreStrayClicks } from '../../kit/stray-clicks';
import '../../kit/theme.css';
import LessonPage from './LessonPage.vue';

type ScreenConfig = InstanceType<typeof LessonPage>['$props']['screenConfig'];

export function openLesson(screenConfig: ScreenConfig): void {
  growWithWindow();
  ignoreStrayClicks();
  createApp(LessonPage, { screenConfig }).mount('#app');
}
