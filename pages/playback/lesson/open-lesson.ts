import { createApp } from 'vue';
import { growWithWindow } from '../../kit/grow-with-window';
import '../../kit/theme.css';
import LessonPage from './LessonPage.vue';

type ScreenConfig = InstanceType<typeof LessonPage>['$props']['screenConfig'];

export function openLesson(screenConfig: ScreenConfig): void {
  growWithWindow();
  createApp(LessonPage, { screenConfig }).mount('#app');
}
