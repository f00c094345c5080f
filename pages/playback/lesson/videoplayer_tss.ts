import { openLesson } from './open-lesson';

openLesson({ screenSwitch: 1, avatarWidth: 320, avatarHeight: 240 });
