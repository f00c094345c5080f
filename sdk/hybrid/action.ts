/**
 * Builds the functions that send an action to the app. Each has the action's name, and checks for its arguments: if one
 * fails, its text is logged as an error and nothing is sent. Pages without types may omit every argument.
 */
import type { Data, Handler } from '../native/reply';
import { createHybridCallback, hybrid, reportMissingApp } from './transport';

/** What the call of an action returns: `undefined`, or `false` from some actions if an argument is missing. */
type ReturnValue = false | undefined;

interface Check {
  passes(data: Data | undefined, handler: Handler | undefined): unknown;
  text: string;
  /** What the call returns if this check fails. */
  returnValue: ReturnValue;
}

/** A record that needs these members. All others are sent to the app, too. */
export type DataWith<Name extends string, Value = string> = Data & Record<Name, Value>;

/** The data of an action, with one function for each outcome. */
export interface ActionRequest<ActionData extends Data = Data> {
  data: ActionData;
  /** Called with the app's reply. */
  success?: Handler;
  /** Called instead if the app doesn't know the action. */
  notFound?: Handler;
}

export const check = (passes: Check['passes'], text: string, returnValue?: false): Check => ({
  passes,
  text,
  returnValue: returnValue,
});
export const requireField = (name: string, text: string, returnValue?: false): Check =>
  check(data => data?.[name], text, returnValue);
export const requireData = (text: string, returnValue?: false): Check =>
  check(data => data, text, returnValue);
export const requireHandler = (text: string, returnValue?: false): Check =>
  check((_data, handler) => typeof handler === 'function', text, returnValue);

export function send(action: string, data?: Data, handler?: Handler): void {
  if (hybrid) hybrid(action, data, handler);
  else reportMissingApp();
}

export function sendChecked(
  action: string,
  checks: readonly Check[],
  data?: Data,
  handler?: Handler,
): ReturnValue {
  const failedCheck = checks.find(({ passes }) => !passes(data, handler));
  if (failedCheck) {
    console.error(failedCheck.text);
    return failedCheck.returnValue;
  }
  send(action, data, handler);
  return undefined;
}

/** An action without arguments: it always sends the same data. */
export const fixedAction = (action: string, data?: Data) => (): void => send(action, { ...data });

export const actionWithData =
  <Of extends Data | undefined = Data | undefined>(action: string, ...checks: Check[]) =>
  (data: Of): ReturnValue =>
    sendChecked(action, checks, data);

export const actionWithReply =
  <Of extends Data | undefined = Data>(action: string, ...checks: Check[]) =>
  (data: Of, handler?: Handler): ReturnValue =>
    sendChecked(action, checks, data, handler);

/** An action that sends no data and only asks for a reply. */
export const actionForReply =
  (action: string, ...checks: Check[]) =>
  (handler: Handler): ReturnValue =>
    sendChecked(action, checks, {}, handler);

export const actionWithOutcomes =
  <Of extends Data = Data>(action: string, ...checks: Check[]) =>
  (request: ActionRequest<Of>): ReturnValue =>
    sendChecked(action, checks, request?.data, createHybridCallback(request?.success, request?.notFound));
