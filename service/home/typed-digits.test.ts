import { expect, test } from 'vitest';
import { telOf } from './typed-digits';

test.each([
  '13800138006',
  ' 138 0013 8006',
  '+86 138-0013-8006',
  '008613800138006',
  '１３８００１３８００６',
  '(86)13800138006',
])('"%s" is a telephone number', text => expect(telOf(text)).toBe('13800138006'));
