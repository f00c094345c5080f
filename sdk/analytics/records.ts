/** What the service learns: one flat record an event, made of common fields and the event's own. */
export type Fields = Record<string, unknown>;

/** What a record is about; rules with "view" fire once an element, those with "vision" each time it comes into sight. */
export type ActType = 'clk' | 'view' | 'vision' | '';

/** In the order in which they are sent. What stays empty is left out. */
export const commonFields = (): Fields => ({
  paid: '-1',
  un: '',
  i: '',
  fr: 'others',
  mc: '',
  sv: '',
  s: '',
  l: 'others',
  channel: '',
  av: '',
  op: '',
  sdkVersion: '',
  ip: '',
  plat: '',
  pageUUID: '',
  act: '',
  sdkType: 'h5',
  conVersion: '',
});

export const hasValue = (value: unknown): boolean => value !== undefined && value !== null && value !== '';

export const isRecord = (value: unknown): value is Fields =>
  typeof value === 'object' && value !== null && !Array.isArray(value);
