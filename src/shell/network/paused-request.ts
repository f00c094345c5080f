import type { Protocol } from 'devtools-protocol';
import type { EngineCalls, EngineSession } from '../engine/session';
import type { RequestDetails } from '../types';
import type { HeaderList } from './document-headers';
import type { Asker } from './page-finder';
import type { SentForm } from './sent-form';

/** A paused request or answer, as the engine reports it. */
export interface Paused extends Protocol.Fetch.RequestPausedEvent {
  /** The sender, if the browser's own session has reported the request. */
  asker?: Asker;
  /** The form that a nested frame sends by it. */
  form?: SentForm;
}

/** A request between its first pause and its end. */
export interface OpenRequest {
  details: RequestDetails;
  /** The session that will tell of its end, unless its document moves to another process. */
  session: EngineSession;
  status: number;
  fromCache: boolean;
  /**
   * Whether the connection goes to this computer or to one in its private network. Set only for requests that must
   * not go there.
   */
  isNearby?: Promise<boolean>;
  tellNearby?(isNearby: boolean): void;
  /** Whether it was sent with cookies. If not, the page may have left them out. */
  hasCookies: boolean;
  /** The cookies of its answer on their way into the store. */
  cookies?: Promise<void>;
  /** A form that has not been sent yet, because a hook has redirected the request. */
  form?: SentForm;
  /** The last server outside the service that has redirected this document. It counts as the initiator. */
  redirectedBy?: string;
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
