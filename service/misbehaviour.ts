/** The ways in which a host that only takes or tells facts lets its callers down. */
import type { ServiceAnswer } from './server';

export type Misbehaviour = 'hang' | 'fail' | 'garbage';

export const MISBEHAVIOUR: Readonly<Record<Misbehaviour, ServiceAnswer>> = {
  hang: { hang: true },
  fail: { status: 500, body: 'the host is broken' },
  garbage: { body: '\u0000{"errNo": 0, ]<html>' },
};
