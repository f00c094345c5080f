import type { Protocol } from 'devtools-protocol';
import type { EngineCalls } from '../engine/session';
import type { HeaderList } from './document-headers';
import type { Requester } from './page-finder';
import type { SentForm } from './sent-form';

/** A paused request or answer, as the engine reports it. */
export interface PausedRequest extends Protocol.Fetch.RequestPausedEvent {
  /** The sender, if the browser's own session has reported the request. */
  requester?: Requester;
  /** The form that a nested frame sends by it. */
  form?: SentForm;
}

/**
 * What becomes of a paused request or answer: the call that tells the engine, without the request's id, and what follows
 * that call.
 */
export type Decision = DecisionBy<
  'Fetch.continueRequest' | 'Fetch.continueResponse' | 'Fetch.failRequest' | 'Fetch.fulfillRequest'
>;
type DecisionBy<Method extends keyof EngineCalls> = Method extends Method
  ? [method: Method, params?: Omit<EngineCalls[Method]['paramsType'][0], 'requestId'>, then?: () => void]
  : never;

export const CONTINUE: Decision = ['Fetch.continueRequest'];
export const BLOCK: Decision = ['Fetch.failRequest', { errorReason: 'BlockedByClient' }];
/** "No content" leaves the page where it is; a failure would replace it. */
export const STAY: Decision = ['Fetch.fulfillRequest', { responseCode: 204 }];

export const answerWith = (responseCode: number, responseHeaders: HeaderList): Decision => [
  'Fetch.continueResponse',
  { responseCode, responseHeaders },
];
