/**
 * Faults of the home page's host, as they happen in real life. Each key is also the name of a host of the stand-in.
 * That host serves the home page with this fault until `mendHost` is called.
 */
import { Readable } from 'node:stream';
import type { ServiceAnswer, ServiceRequest } from './server';

interface BadHost {
  breakPage?(page: ServiceAnswer): ServiceAnswer;
  breakFile?(path: string): ServiceAnswer | undefined;
}

const createErrorPage = (status: number, text: string) => () => ({
  status,
  headers: { 'content-type': 'text/html' },
  body: `<center><h1>${status} ${text}</h1></center>`,
});

const ENDLESS_PICTURE = 'never.png';

export const badHosts = {
  silent: { breakPage: () => ({ hang: true }) },
  'cut-off': { breakPage: cutOff },
  'status-404': { breakPage: createErrorPage(404, 'Not Found') },
  'status-500': { breakPage: createErrorPage(500, 'Internal Server Error') },
  'status-502': { breakPage: createErrorPage(502, 'Bad Gateway') },
  'without-script': { breakFile: path => (path.endsWith('.js') ? { status: 404 } : undefined) },
  'endless-picture': {
    breakPage: page => ({
      ...page,
      body: `${page.body}<img src="/student/assets/${ENDLESS_PICTURE}" alt="">`,
    }),
    breakFile: path => (path.endsWith(ENDLESS_PICTURE) ? { hang: true } : undefined),
  },
} satisfies Record<string, BadHost>;

export type BadHostName = keyof typeof badHosts;

const mendedHosts = new Set<string>();
export const mendHost = (name: BadHostName) => mendedHosts.add(name);

const badHostOf = ({ host }: ServiceRequest): BadHost | undefined =>
  mendedHosts.has(host) ? undefined : (badHosts as Record<string, BadHost>)[host];

export const withPageFault = (request: ServiceRequest, page: ServiceAnswer): ServiceAnswer =>
  badHostOf(request)?.breakPage?.(page) ?? page;

export const fileFaultOf = (request: ServiceRequest): ServiceAnswer | undefined =>
  badHostOf(request)?.breakFile?.(request.path);

function cutOff(page: ServiceAnswer): ServiceAnswer {
  const text = String(page.body);
  const firstHalf = async function* () {
    yield text.slice(0, text.length / 2);
    throw new Error('the host goes down');
  };
  return {
    headers: { ...page.headers, 'content-length': String(text.length) },
    body: Readable.from(firstHalf()),
  };
}
