import { expect, test, vi } from 'vitest';
import { FakePage } from '../../../test/support/fake-shell';
import { netRequest } from '../../base/http/net-request';
import { IpcLog } from '../../base/log/logger';
import { proxyForm, proxyRequest } from './requests-for-pages';
import { uploadMarkedPicture } from './uploads-for-pages';

vi.mock('../../base/http/net-request');

const frame = { url: 'file:///courseware/index.html', isMainFrame: true };
const sender = { page: new FakePage('view', {}), frame } as never;

const respondWith = (body: string) =>
  vi.mocked(netRequest).mockResolvedValue({ json: async () => JSON.parse(body) } as never);

test('a page sets the method, the parameters and headers of its request, but not its content type', async () => {
  respondWith('{"errNo":7}');
  const headers = { 'Content-Type': 'text/plain', 'content-type': 'text/plain', mine: '1' };
  const request = { url: '/a', type: 'put', params: { a: 1 }, headers };
  expect(await proxyRequest(sender, request)).toEqual({
    errorTips: '',
    errCode: 0,
    data: { errNo: 7 },
  });
  const sentHeaders = { 'Content-Type': 'application/x-www-form-urlencoded', mine: '1' };
  expect(netRequest).toHaveBeenLastCalledWith(
    '/a',
    expect.objectContaining({ method: 'PUT', headers: sentHeaders, body: { a: 1 } }),
  );
  await proxyRequest(sender, { url: '/a', type: 'get', params: { a: 1 } });
  expect(netRequest).toHaveBeenLastCalledWith('/a', expect.objectContaining({ query: { a: 1 } }));
});

test('a failed request is logged, and answered with an error number instead of a rejection', async () => {
  const logError = vi.spyOn(IpcLog, 'error');
  respondWith('<html>');
  const arg = { url: '/a', params: '{"a":1}' };
  expect(await proxyForm(sender, 'EV2HttpRequest', arg)).toMatchObject({
    funcName: 'EV2HttpRequest',
    arg,
    errNo: 1,
    data: { errorTips: '' },
  });
  expect(logError).toHaveBeenCalledWith('请求发生错误', '/a', expect.stringContaining('JSON'));
  expect(await proxyForm(sender, 'EV2HttpRequest', { url: '/a', params: 'no json' })).toMatchObject({
    errNo: 1,
  });
  expect(await proxyRequest(sender, { url: '/a' } as never)).toMatchObject({ errCode: -1 });
});

test('a picture is uploaded with its name and type', async () => {
  respondWith('{}');
  await uploadMarkedPicture('docs/home.png');
  const form = vi.mocked(netRequest).mock.lastCall?.[1]?.body as FormData;
  expect(form.get('image')).toMatchObject({ name: 'home.png', type: 'image/png' });
});
