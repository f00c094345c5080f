import { expect, test } from 'vitest';
import type { RequestDetails } from '../types';
import { MovedRequests } from './moved-requests';

const requestTo = (url: string) => ({ id: '1', url, resourceType: 'mainFrame' }) as RequestDetails;

test('a moved request brings its session along, but not to a plain http address on the way', async () => {
  const requests = new MovedRequests({
    createHeader: async url => (url === 'https://old.test/' ? 'session=s' : ''),
  });
  requests.add(requestTo('https://old.test/'), {}, 'https://new.test/');
  for (const [url, cookies] of [
    ['https://new.test/', 'session=s'],
    ['http://new.test/', ''],
    ['https://new.test/', 'session=s'],
  ] as const) {
    const { cookieUrl } = requests.takeMove(requestTo(url), '1')!;
    expect(await requests.readCookies(cookieUrl!, url)).toBe(cookies);
  }
});
