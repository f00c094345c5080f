/** Hosts of the service that the older pages name themselves. */
export const IMAGE_HOSTS = {
  main: 'https://img.velmora.example/',
  test: 'https://img.velmora-test.example/',
  numbered: (number: string) => `https://img${number}.velmora.example/`,
};
/** Takes what pages tell of themselves; asked by the scheme of the page. */
export const NOTICE_HOST = '//notice.velmora.example';
/** Tells the service's publishing that it is a client who asks for a newer one. */
export const PUBLISH_TOKEN = '1_a3k9Zq7LmX2vRt8BcY5nWj4HdP6sFg1U';
