/** Reports something that a student did, by requesting an image from the service. Nobody waits for the answer. */
import { NOTICE_HOST } from './deployment';

const ENVIRONMENT = /^(test|qatest)/.test(location.hostname) ? 'TEST_ENV' : 'PROD_ENV';

/** Fields that each record has, unless it brings its own. */
const readCommonFields = () => ({
  type: 'custom',
  source: 'stuwin',
  uid: localStorage.getItem('qel_uid') ?? '',
  cuid: localStorage.getItem('stuwin_cuid'),
  vc: localStorage.getItem('vsCode'),
  vcname: localStorage.getItem('versionName'),
});

function encodeValue(value: unknown): string | undefined {
  if (value instanceof Date) return String(value.getTime());
  return ['string', 'number', 'boolean'].includes(typeof value)
    ? encodeURIComponent(String(value))
    : undefined;
}

export function beacon(record: Record<string, unknown>): void {
  if (Object.prototype.toString.call(record) !== '[object Object]') return;
  const fields = Object.entries({ ...readCommonFields(), ...record })
    .map(([name, value]) => [name, encodeValue(value)])
    .filter(([, text]) => text !== undefined)
    .map(pair => pair.join('='));
  new Image().src = `${NOTICE_HOST}/napi/stat/addnoticev1?envCaller=${ENVIRONMENT}&${fields.join('&')}`;
}
