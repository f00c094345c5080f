import { expect, test, vi } from 'vitest';
import { netRequest } from '../../base/http/net-request';
import { proxyForm, proxyRequest } from './http-proxy';

vi.mock('../../shell', async () => (await import('../../../test/support/fake-shell')).fakeShell);
vi.mock('../../base/http/net-request');

const answer = (body: string) =>
  vi.mocked(netRequest).mockResolvedValue({ json: async () => JSON.parse(body) } as never);

test('a page sets the method, the parameters and headers of its request, but not its content type', async () => {
  answer('{"errNo":7}');
  const headers = { 'Content-Type': 'text/plain', mine: '1' };
  const request = { url: '/a', type: 'put', params: { a: 1 }, headers };
  expect(await proxyRequest(request)).toEqual({
    errorTips: '',
    errCode: 0,
    data: { errNo: 7 },
  });
  const sent = { 'Content-Type': 'application/x-www-form-urlencoded', mine: '1' };
  expect(netRequest).toHaveBeenLastCalledWith('/a', { method: 'PUT', headers: sent, body: { a: 1 } });
  await proxyRequest({ url: '/a', type: 'get', params: { a: 1 } });
  expect(netRequest).toHaveBeenLastCalledWith('/a', expect.objectContaining({ query: { a: 1 } }));
});

test('a failed request is answered with an error number instead of a rejection', async () => {
  answer('<html>');
  const arg = { url: '/a', params: '{"a":1}' };
  expect(await proxyForm('EV2HttpRequest', arg)).toMatchObject({
    funcName: 'EV2HttpRequest',
    arg,
    errNo: 1,
    data: { errorTips: '' },
  });
  expect(await proxyForm('EV2HttpRequest', { url: '/a', params: 'no json' })).toMatchObject({
    errNo: 1,
  });
  expect(await proxyRequest({ url: '/a' } as never)).toMatchObject({ errCode: -1 });
});
