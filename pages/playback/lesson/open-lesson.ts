import { createApp } from 'vue';
import '../../kit/theme.css';
import LessonPage from './LessonPage.vue';

type ScreenConfig = InstanceType<typeof LessonPage>['$props']['screenConfig'];

export function openLesson(screenConfig: ScreenConfig): void {
  createApp(LessonPage, { screenConfig }).mount('#app');
}
