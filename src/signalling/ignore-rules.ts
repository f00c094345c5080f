import { isObject } from '../base/tools/type-guards';
import type { ClassSignal } from '../vocabulary';

/** Names signals that a replayed lesson leaves out. */
export interface IgnoreRule {
  signalNo?: string;
  /** Two signal numbers joined by "-", both included. */
  range?: string;
  /** Whether the rule leaves out all signals that it names, or only those whose member at `path.key` has the value. */
  full: boolean;
  path?: { key: string; value: unknown };
}

/** Turns the course's black list into rules. Its keys are signal numbers or ranges, its values the members to compare. */
export function _getREPLAYRulesV2(blackList: unknown): IgnoreRule[] {
  if (!isObject(blackList)) return [];
  return Object.entries(blackList).map(([key, value]) => {
    const selector = key.includes('-') ? { range: key } : { signalNo: key };
    const path = isObject(value) && Object.keys(value).length > 0 ? (value as IgnoreRule['path']) : undefined;
    return path ? { ...selector, full: false, path } : { ...selector, full: true };
  });
}

/** The signals that no rule names. */
export function handleIgnoreSignal(rules: IgnoreRule[], signals: ClassSignal[]): ClassSignal[] {
  if (rules.length === 0) return signals;
  return signals.filter(signal => !rules.some(rule => matches(rule, signal)));
}

function matches({ signalNo, range, full, path }: IgnoreRule, signal: ClassSignal): boolean {
  const number = Number(signal.sig_no);
  if (full) return range ? isWithin(range, number) : Number(signalNo) === number;
  // A range with a `path` is compared with signals of every number, because courses are written that way.
  if (signalNo && Number(signalNo) !== number) return false;
  return path !== undefined && hasValue(path, signal);
}

function isWithin(range: string, number: number): boolean {
  const [first, last] = range.split('-').map(Number);
  return number >= first! && number <= last!;
}

/** Values are compared as texts: 2 is "2", and a member that isn't there is "null". */
function hasValue({ key, value }: { key: string; value: unknown }, signal: ClassSignal): boolean {
  const actualValue = String(key)
    .split('/')
    .reduce<unknown>((record, name) => (record as Record<string, unknown> | null)?.[name] ?? null, signal);
  return Array.isArray(value) ? value.includes(String(actualValue)) : String(value) === String(actualValue);
}
