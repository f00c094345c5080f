/**
 * A service with hosts of its own over https, and a stranger's host beside them. Each of their pages runs the code that it
 * gets in messages, so that a test can also run code in frames.
 */
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';
import { certificate } from '../support/certificate';

export const HOME = 'https://www.school.test';
/** Another host of the same site. */
export const COURSE = 'https://course.school.test';
export const STRANGER = 'https://stranger.test';
/** Another stranger, where the student is signed in. */
export const PARTNER = 'https://partner.test';

/** The student's session, which nobody else must see. */
export const SECRET = 'secret-session';

const OBEDIENT_HTML = `<!doctype html><title>page</title><script>
const tell = async code => { try { return String(await (0, eval)(code)); } catch (error) { return 'refused: ' + error; } };
addEventListener('message', async ({ source, data }) => {
  if (data?.code) source.postMessage({ told: await tell(data.code) }, '*');
});
const tellFrame = code => new Promise(done => {
  addEventListener('message', ({ data }) => data?.told !== undefined && done(data.told));
  frames[0].postMessage({ code }, '*');
});
</script>`;

export interface School {
  /** For the engine's switch "host-resolver-rules". */
  readonly resolverRule: string;
  /** The cookie headers of sockets and of requests to "/act". */
  readonly seenCookies: string[];
  close(): void;
}

export async function openSchool(): Promise<School> {
  const seenCookies: string[] = [];
  const server = createServer(certificate, (request, response) => {
    const { pathname, searchParams } = new URL(request.url!, HOME);
    const cookie = request.headers.cookie ?? '';
    const sendHtml = (body: string | Buffer, headers = {}) =>
      response.writeHead(200, { 'content-type': 'text/html', ...headers }).end(body);
    if (pathname === '/broken') return void request.socket.destroy();
    if (pathname === '/page') return sendHtml(OBEDIENT_HTML);
    // The headers that the query names, each as often as it does.
    const namedHeaders = Object.fromEntries(
      [...searchParams.keys()].map(name => [name, searchParams.getAll(name)]),
    );
    if (pathname === '/with') return sendHtml(OBEDIENT_HTML, namedHeaders);
    if (pathname === '/large-file')
      return response
        .writeHead(200, { 'x-frame-options': 'SAMEORIGIN', ...namedHeaders })
        .end(Buffer.alloc(4e7));
    // A page of some kilobytes that unpacks to `size` bytes.
    if (pathname === '/packed') {
      const body = gzipSync(Buffer.alloc(Number(searchParams.get('size')), ' '), { level: 1 });
      return sendHtml(body, { 'content-encoding': 'gzip', 'x-frame-options': 'SAMEORIGIN' });
    }
    if (pathname === '/around')
      return sendHtml(`${OBEDIENT_HTML}<iframe src="${searchParams.get('url')}"></iframe>`);
    if (pathname === '/enter')
      return sendHtml(OBEDIENT_HTML, {
        'set-cookie': `student=${SECRET}; Path=/; Domain=school.test; HttpOnly`,
      });
    if (pathname === '/partner')
      return sendHtml(OBEDIENT_HTML, { 'set-cookie': `partner=${SECRET}; Path=/` });
    if (pathname === '/sign-in')
      return sendHtml('', { 'set-cookie': 'student=stranger; Path=/; Domain=school.test' });
    if (pathname === '/to') {
      const redirect = () => response.writeHead(307, { location: searchParams.get('url')! }).end();
      return void setTimeout(redirect, Number(searchParams.get('after')));
    }
    if (pathname === '/worker.js') {
      const script = `addEventListener('activate', event => event.waitUntil(registration.navigationPreload.enable()));
        addEventListener('fetch', event =>
          event.respondWith(caches.match(event.request, { ignoreSearch: true })
            .then(async kept => kept ?? (await event.preloadResponse) ?? fetch(event.request))));`;
      return response.writeHead(200, { 'content-type': 'text/javascript' }).end(script);
    }
    if (pathname === '/form') {
      const whenFieldsRead = request.setEncoding('utf8').toArray();
      return void whenFieldsRead.then(parts => sendHtml(`${request.method} ${parts.join('')} ${cookie}`));
    }
    if (pathname === '/act') seenCookies.push(cookie);
    response.end(`record of ${cookie}`);
  });
  server.on('upgrade', (request, socket) => {
    seenCookies.push(request.headers.cookie ?? '');
    socket.destroy();
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
  return {
    resolverRule: `MAP *.test 127.0.0.1:${(server.address() as AddressInfo).port}`,
    seenCookies,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}
