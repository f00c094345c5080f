/** The ways in which a host that collects reports or answers with settings can fail. */
import type { ServiceAnswer } from './server';

export type Misbehaviour = 'hang' | 'fail' | 'garbage';

export const FAULTY_ANSWERS: Readonly<Record<Misbehaviour, ServiceAnswer>> = {
  hang: { hang: true },
  fail: { status: 500, body: 'the host is broken' },
  garbage: { body: '\u0000{"errNo": 0, ]<html>' },
};
