const {
  VITE_IMAGE_HOST = 'https://img.velmora.example/',
  VITE_TEST_IMAGE_HOST = 'https://img.velmora-test.example/',
  VITE_NOTICE_HOST = '//notice.velmora.example',
  VITE_PUBLISH_TOKEN = '1_a3k9Zq7LmX2vRt8BcY5nWj4HdP6sFg1U',
} = import.meta.env;

/** Hosts of the service's pictures. The beginning of a picture's id says which one has it (`kit/picture-host.ts`). */
export const IMAGE_HOSTS = {
  main: VITE_IMAGE_HOST,
  test: VITE_TEST_IMAGE_HOST,
  /** The number is appended to the first part of the host's name, as in "img2.velmora.example". */
  numbered: (number: string) => VITE_IMAGE_HOST.replace('.', `${number}.`),
};
/** Where beacons go. Without a scheme: the page's own is used. */
export const NOTICE_HOST = VITE_NOTICE_HOST;
/** The token with which a client asks the service for a newer version. */
export const PUBLISH_TOKEN = VITE_PUBLISH_TOKEN;
