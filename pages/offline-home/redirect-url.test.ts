import { expect, test } from 'vitest';
import { GetRedirectUrl } from './redirect-url';

const routingMap = {
  host: 'https://pages.example',
  prefix_path: '/p',
  routes: { 'qel://plugin/pages/vote': { value: '/vote.html', prefix_path: '/v' } },
};

test.each([
  ['without a route table', undefined, 'qelrender://static/x?a=1', 'qelrender://static/x?a=1'],
  ['of another scheme', routingMap, 'vedozeroz://static/x?a=1', 'vedozeroz://static/x?a=1'],
  ['in the table', routingMap, 'qel://plugin/pages/vote?x=1', 'https://pages.example/v/vote.html?x=1'],
  [
    'not in the table',
    routingMap,
    'qel://plugin/pages/quiz?x=1',
    'https://pages.example/p/plugin/quiz.html?x=1',
  ],
  ['without a query', routingMap, 'qel://plugin/page/quiz', 'https://pages.example/p/plugin/quiz.html'],
])('GetRedirectUrl handles an address %s', (_what, map, address, expected) => {
  expect(GetRedirectUrl(address, map)).toBe(`${expected}&isNewUILogicKey=1`);
});
