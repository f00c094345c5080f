/** The fields of a record. Each event makes one flat record of the common fields and its own. */
export type Fields = Record<string, unknown>;

/** The kind of event. A "view" rule fires once for each element, a "vision" rule whenever it enters or leaves sight. */
export type ActType = 'clk' | 'view' | 'vision' | '';

/** The fields of all records with their defaults, in the order in which they are sent. Empty fields are left out. */
export const createCommonFields = (): Fields => ({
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
