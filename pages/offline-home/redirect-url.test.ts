import { expect, test } from 'vitest';
import { GetRedirectUrl } from './redirect-url';

const table = {
  host: 'https://pages.example',
  prefix_path: '/p',
  routes: { 'qel://plugin/pages/vote': { value: '/vote.html', prefix_path: '/v' } },
};

test.each([
  ['without a route table', undefined, 'qelrender://static/x?a=1', 'qelrender://static/x?a=1'],
  ['of another scheme', table, 'vedozeroz://static/x?a=1', 'vedozeroz://static/x?a=1'],
  ['in the table', table, 'qel://plugin/pages/vote?x=1', 'https://pages.example/v/vote.html?x=1'],
  ['not in the table', table, 'qel://plugin/pages/quiz?x=1', 'https://pages.example/p/plugin/quiz.html?x=1'],
  ['without a query', table, 'qel://plugin/page/quiz', 'https://pages.example/p/plugin/quiz.html'],
])('GetRedirectUrl handles an address %s', (_what, map, address, place) => {
  expect(GetRedirectUrl(address, map)).toBe(`${place}&isNewUILogicKey=1`);
});
