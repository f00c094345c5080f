import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PendingRequest } from './request';

const server = createServer(({ url }, response) => {
  if (url === '/lessons') response.end('{"count":2}');
  if (url === '/gone') response.writeHead(404).end('gone');
});
beforeAll(() => new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve)));
afterAll(() => server.closeAllConnections());

test.each([
  ['/lessons', 'succeeded', { count: 2 }],
  ['/gone', 'failed', 'gone'],
  ['/silent', 'failed', expect.objectContaining({ name: 'AbortError' })],
])(
  'the handlers of a request for %s hear that it is complete, then that it has %s',
  async (url, outcome, answer) => {
    const calls: unknown[] = [];
    const createHandler = (name: string) => (answer: unknown) => calls.push([name, answer]);
    const { port } = server.address() as AddressInfo;
    const request = new PendingRequest({ baseUrl: `http://127.0.0.1:${port}`, url })
      .then(createHandler('succeeded'), createHandler('failed'))
      .always(createHandler('complete'));
    if (url === '/silent') request.abort();
    await Promise.resolve(request).catch(() => {});
    expect(calls).toEqual([
      ['complete', answer],
      [outcome, answer],
    ]);
  },
);
