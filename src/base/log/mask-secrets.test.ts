import { expect, test } from 'vitest';
import { maskSecrets } from './mask-secrets';

test.each([
  ['https://a.example/?uid=1&token=t0p&b=2#x', 'https://a.example/?uid=1&token=***&b=2#x'],
  ['https://a.example/?accessToken=t0p', 'https://a.example/?accessToken=***'],
  ['wss://a.example/elive?secsign=a+b/c=', 'wss://a.example/elive?secsign=***'],
  ['/a?url=https%3A%2F%2Fb%3Fticket%3Dt0p%26c%3D1', '/a?url=https%3A%2F%2Fb%3Fticket%3D***%26c%3D1'],
  ['secsign=t0p&signal_id=5', 'secsign=***&signal_id=5'],
  [{ token: 't0p', signal: 5 }, '{"token":"***","signal":5}'],
  [{ body: JSON.stringify({ connSign: 't0p' }) }, '{"body":"{\\"connSign\\":\\"***\\"}"}'],
  [{ body: '{"connSign":"t\\/0p"}' }, '{"body":"{\\"connSign\\":\\"***\\"}"}'],
  [{ phone: 13800138000, sign: 1, uid: 2417 }, '{"phone":"***","sign":1,"uid":2417}'],
  [{ body: JSON.stringify({ tel: 13800138000 }) }, '{"body":"{\\"tel\\":\\"***\\"}"}'],
  ['/a?phone=13800138000&userPwd=t0p&b=1', '/a?phone=***&userPwd=***&b=1'],
  ['/1.ts?auth_key=17-0-ab&X-Amz-Signature=ab&part=1', '/1.ts?auth_key=***&X-Amz-Signature=***&part=1'],
  [{ headers: { Authorization: 'Bearer t0p' } }, '{"headers":{"Authorization":"***"}}'],
  ['https://a.example/?signal=7&design=1&tokens=3', 'https://a.example/?signal=7&design=1&tokens=3'],
])('%j is logged as %s', (value, text) => {
  expect(maskSecrets(value)).toBe(text);
});
