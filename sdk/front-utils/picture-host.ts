/// <reference types="vite/client" />
/** Where the service's pictures are. The build takes their hosts from the environment. */
const {
  VITE_IMAGE_HOST = 'https://img.velmora.example/',
  VITE_TEST_IMAGE_HOST = 'https://img.velmora-test.example/',
  VITE_QUESTION_IMAGE_HOST = `${VITE_IMAGE_HOST}qasite/`,
} = import.meta.env ?? {};

export const IMAGE_HOST: string = VITE_IMAGE_HOST;
/** Has the pictures whose ids don't begin with a host's name. */
export const QUESTION_IMAGE_HOST: string = VITE_QUESTION_IMAGE_HOST;

/** The host that the beginning of a picture's id names, or undefined. */
export function hostOf(id: string): string | undefined {
  if (id.startsWith('qel_')) return IMAGE_HOST;
  if (id.startsWith('qa_')) return VITE_TEST_IMAGE_HOST;
  const [, number] = /^qel(\d+)_/.exec(id) ?? [];
  // One of several hosts with numbers, as in "img2.velmora.example".
  return number && IMAGE_HOST.replace('.', `${number}.`);
}
