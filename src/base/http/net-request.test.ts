import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { runtimeConfig } from '../../config';
import { network } from '../../shell';
import type { HttpResponse } from '../../shell/types';
import { netRequestLog } from '../log/logger';
import { localData } from '../store/local-data';
import { appState, STATE } from '../store/state-hub';
import { connectBase } from '../upcalls';
import { _beforeRequest, netRequest } from './net-request';
import { NetTrack } from './net-track';
import { serverOffset } from './server-offset';
import { createSiteCheck } from './service-sites';

vi.unmock('../../shell');

const log2APMV2 = vi.fn();
connectBase({ log2APMV2 });

beforeEach(() => {
  appState.setState(STATE.USER.COOKIE, 'RIROVO=secret');
  for (const level of ['debug', 'info'] as const) vi.spyOn(netRequestLog, level).mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  log2APMV2.mockClear();
});

test.each([
  ['/liveme/pre', `${runtimeConfig.appHost}/liveme/pre`],
  ['/api/httpdns?x=http://a', `${runtimeConfig.appHost}/api/httpdns?x=http://a`],
  ['http://other.com/a', 'http://other.com/a'],
])('a request to "%s" is sent to %s', (url, sentAddress) => {
  expect(_beforeRequest(url, {}).url).toBe(sentAddress);
});

test("the session cookie replaces the caller's cookie, but only in requests to the service's hosts", () => {
  const headers = { cookie: 'mine', 'Content-Type': 'text/plain' };
  const getSentHeaders = (url: string) => Object.entries(_beforeRequest(url, { headers }).headers!);
  expect(getSentHeaders('/a')).toEqual(
    expect.arrayContaining([
      ['Content-Type', 'text/plain'],
      ['Cookie', 'RIROVO=secret'],
    ]),
  );
  expect(getSentHeaders('/a').filter(([name]) => name === 'cookie')).toEqual([]);
  const unencryptedHost = runtimeConfig.appHost.replace('https:', 'http:');
  for (const url of ['https://other.example.org/', unencryptedHost])
    expect(getSentHeaders(url)).toEqual(expect.arrayContaining([['cookie', 'mine']]));
  expect(headers.cookie).toBe('mine');
});

test('a record is sent as a form', () => {
  const body = { name: '一 &', absent: undefined, count: 0 };
  expect(_beforeRequest('/a', { method: 'POST', body })).toMatchObject({
    body: 'name=%E4%B8%80+%26&count=0',
    headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
  });
  const form = new FormData();
  expect(_beforeRequest('/a', { body: form }).body).toBe(form);
});

test('a picture that is sent as text has the time that a slow line needs', () => {
  const getTimeoutSeconds = (body: string) => _beforeRequest('/a', { body }).timeout! / 1000;
  expect([getTimeoutSeconds(''), getTimeoutSeconds('x'.repeat(3_000_000))]).toEqual([30, 330]);
});

test.each([
  ['https://www.class.com', 'https://api.class.com:81/x', true],
  ['https://www.class.com', 'https://class.com.evil.com', false],
  ['https://www.class.com.cn', 'https://api.class.com.cn', true],
  ['https://www.class.com.cn', 'https://other.com.cn', false],
  ['http://127.0.0.1:80', 'http://127.0.0.1:90', true],
  ['http://127.0.0.1', 'http://10.9.0.1', false],
  ['http://localhost:1', 'http://localhost:2', true],
])('a service at %s owns the address %s: %s', (origin, address, isOwn) => {
  expect(createSiteCheck([origin])(address)).toBe(isOwn);
});

const createResponse = (status: number): HttpResponse => ({
  status,
  ok: status < 300,
  // From a cache, which has had it for two seconds.
  headers: { date: 'Sun, 01 Mar 2026 00:15:00 GMT', age: '2' },
  url: '',
  body: null,
  text: async () => '',
  json: async () => ({}),
  bytes: async () => new Uint8Array(),
});

test('netRequest resolves with a 404, takes the server time from it, and reports it without keys', async () => {
  const syncTime = vi.spyOn(serverOffset, '_syncServerTime').mockImplementation(() => {});
  const request = vi.spyOn(network, 'request').mockResolvedValue(createResponse(404));
  const response = await netRequest('/a', {
    method: 'POST',
    body: 'x',
    query: { q: 1, authKey: 'secret' },
    timeout: 5,
  });
  expect([response.statusCode, response.ok]).toEqual([404, false]);
  expect(request.mock.calls[0]![0]).toMatchObject({ method: 'POST', body: 'x', timeout: 5 });
  expect(syncTime.mock.calls).toEqual([['Sun, 01 Mar 2026 00:15:02 GMT']]);
  const url = `${runtimeConfig.appHost}/a?q=1&authKey=***`;
  expect(log2APMV2.mock.calls).toEqual([
    [{ point: 'net_track', url, sCount: 0, eCount: 1, erCode: 404, eStack: '' }],
  ]);
});

test('a request without an answer fails and is reported', async () => {
  vi.spyOn(network, 'request').mockRejectedValue(new Error('net::ERR_FAILED'));
  await expect(netRequest('/a')).rejects.toThrow('net::ERR_FAILED');
  expect(log2APMV2.mock.calls[0]![0]).toMatchObject({ sCount: 0, eCount: 1, eCode: 'net::ERR_FAILED' });
});

test.each([
  [3, 3],
  [['a', 'b'], 2],
  [undefined, undefined],
])(
  'a stored request count of %j is reported at sign-in as %j, and then reset',
  (storedValue, reportedCount) => {
    const get = vi.spyOn(localData, 'get').mockReturnValue(storedValue);
    const set = vi.spyOn(localData, 'set').mockImplementation(() => {});
    new NetTrack()._bootstrap();
    expect(get).toHaveBeenCalledWith('NET_REQUEST_TRACK');
    expect(log2APMV2.mock.calls).toEqual(
      reportedCount ? [[{ point: 'net_track', sCount: reportedCount }]] : [],
    );
    expect(set.mock.calls).toEqual(reportedCount ? [['NET_REQUEST_TRACK', 0]] : []);
  },
);
