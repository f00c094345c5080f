/**
 * The forms that actions have: each names the action, and what has to be there before it is sent. What is missing goes to
 * the page's error log, and the call ends. Pages without types may call with nothing at all.
 */
import type { Data, Handler } from '../native/reply';
import { createHybridCallback, hybrid, reportNobody } from './transport';

type Outcome = false | undefined;

interface Check {
  passes(data: Data | undefined, handler: Handler | undefined): unknown;
  text: string;
  /** What the caller gets where it fails. */
  outcome: Outcome;
}

/** A record with these members, and whatever else the app understands. */
export type With<Name extends string, Value = string> = Data & Record<Name, Value>;

export interface Choice<Of extends Data = Data> {
  data: Of;
  success?: Handler;
  /** The app doesn't know the action. */
  notFound?: Handler;
}

export const check = (passes: Check['passes'], text: string, outcome?: false): Check => ({
  passes,
  text,
  outcome,
});
export const has = (name: string, text: string, outcome?: false): Check =>
  check(data => data?.[name], text, outcome);
export const hasData = (text: string, outcome?: false): Check => check(data => data, text, outcome);
export const hasHandler = (text: string, outcome?: false): Check =>
  check((_data, handler) => typeof handler === 'function', text, outcome);

export function send(action: string, data?: Data, handler?: Handler): void {
  if (hybrid) hybrid(action, data, handler);
  else reportNobody();
}

export function sendChecked(
  action: string,
  checks: readonly Check[],
  data?: Data,
  handler?: Handler,
): Outcome {
  const failed = checks.find(({ passes }) => !passes(data, handler));
  if (failed) {
    console.error(failed.text);
    return failed.outcome;
  }
  send(action, data, handler);
  return undefined;
}

/** An action that always says the same. */
export const order = (action: string, data?: Data) => (): void => send(action, { ...data });

export const tell =
  <Of extends Data | undefined = Data | undefined>(action: string, ...checks: Check[]) =>
  (data: Of): Outcome =>
    sendChecked(action, checks, data);

export const ask =
  <Of extends Data | undefined = Data>(action: string, ...checks: Check[]) =>
  (data: Of, handler?: Handler): Outcome =>
    sendChecked(action, checks, data, handler);

/** A question: there is nothing to say but who wants to know. */
export const hear =
  (action: string, ...checks: Check[]) =>
  (handler: Handler): Outcome =>
    sendChecked(action, checks, {}, handler);

export const choose =
  <Of extends Data = Data>(action: string, ...checks: Check[]) =>
  (choice: Choice<Of>): Outcome =>
    sendChecked(action, checks, choice?.data, createHybridCallback(choice?.success, choice?.notFound));
