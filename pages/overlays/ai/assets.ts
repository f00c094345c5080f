/** Pictures and sounds that lie beside the page. Their names are known to the service. */
import { DIGIT_FILES } from './digit-files';

const BASE = location.protocol === 'file:' ? './assets/' : 'assets/';

export const CROSS_PICTURE = `${BASE}cross-e2b96c66.svg`;
export const CREDIT_PICTURE = `${BASE}credit-6df94d41.png`;

export const DIGIT_PICTURES: readonly string[] = DIGIT_FILES.map(name => BASE + name);

/** Sounds of the short feedback. */
export const SHORT_SOUNDS = {
  right: `${BASE}right-8aa7e3c9.mp3`,
  wrong: `${BASE}wrong-cd5ed9fa.mp3`,
  submit: `${BASE}right-8aa7e3c9.mp3`,
} as const;
export const LONG_SOUNDS = {
  right: `${BASE}right-efd4c7e8.mp3`,
  wrong: `${BASE}wrong-f05bd457.mp3`,
  join: `${BASE}join-0e4b87a5.mp3`,
} as const;
