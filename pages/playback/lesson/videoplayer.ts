import { openLesson } from './open-lesson';

openLesson({ screenSwitch: 0 });
