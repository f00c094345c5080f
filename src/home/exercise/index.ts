/** The exercise book over the home window, with its parts joined. */
import { join } from 'node:path';
import { inBackground } from '../../base/log/background';
import { APP_USER_LOCAL_LECTURE_PATH } from '../../config';
import type { Window } from '../../shell/types';
import { beforeClassBvManager } from '../views/before-class-view-manager';
import { BOOK_FOLDER, ExerciseBusiness } from './exercise-book';
import { beforeClassSourceManager } from './exercise-sources';
import { ExerciseBusinessCocosDispatch } from './game-driver';
import { BeforeClassContainerManager } from './home-containers';

const bookPath = join(APP_USER_LOCAL_LECTURE_PATH, BOOK_FOLDER);

export const beforeClassContainerManager = new BeforeClassContainerManager(beforeClassBvManager);

export const exerciseBusiness = new ExerciseBusiness({
  sources: beforeClassSourceManager,
  game: new ExerciseBusinessCocosDispatch(bookPath, beforeClassContainerManager),
  events: beforeClassBvManager.events,
});

export async function startExerciseBook({ page }: Window): Promise<void> {
  beforeClassContainerManager.bootstrap();
  exerciseBusiness.bootstrap();
  // A game covers the home page, and only the page that has opened it can close it. So it ends together with that page.
  const close = () => inBackground('end of the exercise book', exerciseBusiness.closeAllExerciseBook());
  page.on('did-navigate', close);
  page.on('process-gone', close);
  // Each run of the client unpacks its packages afresh; the zips stay.
  await beforeClassSourceManager.clearLecturePathCache(bookPath);
}
