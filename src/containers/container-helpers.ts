import { readFile, stat } from 'node:fs/promises';
import { parseJson } from '../vocabulary/parse-json';
import type { ClassSignal, SignalConsumeConfig } from './signals';

/** An index lists a few numbers, but a small zip can hold a huge one, and the client would hang over it. */
const MAX_INDEX_BYTES = 1024 * 1024;

/** The parsed signal index of a package, or nothing. */
export async function parseContainerConfig(path: string): Promise<unknown> {
  const { size } = await stat(path).catch(() => ({ size: 0 }));
  if (size > MAX_INDEX_BYTES) return void console.error(`信令配置文件过大 ${path}`);
  const text = await readFile(path, 'utf8').catch(() => undefined);
  if (text === undefined) {
    console.error(`信令配置文件不存在 ${path}`);
    return undefined;
  }
  return parseJson(text, undefined, error => console.error(`信令配置 ${path} 解析失败`, error));
}

/** The members of a signal that courseware sends along when it reports how far the signal has come. */
export function getTracePoint({ trace_id, sig_no, smt }: Partial<ClassSignal>) {
  return trace_id ? { traceId: trace_id, sigNo: sig_no, smt } : {};
}

/** A hook lets the dispatch go on by calling `next`, also much later. */
export type DispatchHook<Subject = SignalConsumeConfig> = (subject: Subject, next: () => void) => unknown;

export async function executeHook<Subject>(
  hook: DispatchHook<Subject> = (_, next) => next(),
  subject: Subject,
  onNext = () => {},
): Promise<boolean> {
  let mayGoOn = false;
  await hook(subject, () => {
    mayGoOn = true;
    onNext();
  });
  return mayGoOn;
}

/** Merges the start parameters of a classroom's containers: `base` overrides `entryOptions`, and these `session`. */
export function mergeFEApplicationParams(
  base: Record<string, unknown>,
  entryOptions: Record<string, unknown> = {},
  session: Record<string, unknown> = {},
): Record<string, unknown> {
  return { ...session, ...entryOptions, ...base };
}
