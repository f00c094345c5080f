import { expect, test } from 'vitest';
import type { RequestDetails } from '../types';
import { MovedRequests } from './moved-requests';

const requestTo = (url: string) => ({ id: '1', url, resourceType: 'mainFrame' }) as RequestDetails;

test('a moved request brings its session along, but not to a plain http address on the way', async () => {
  const requests = new MovedRequests({ createHeader: async () => 'session=s' });
  await requests.add(requestTo('https://old.test/'), {}, 'https://new.test/');
  const cookies = ['https', 'http', 'https'].map(
    scheme => requests.takeMove(requestTo(`${scheme}://new.test/`), '1')?.identityHeaders?.Cookie,
  );
  expect(cookies).toEqual(['session=s', '', 'session=s']);
});
