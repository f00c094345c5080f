import { netRequest } from '../base/http/net-request';
import { GrayControlLog } from '../base/log/logger';
import { appState, STATE } from '../base/store/state-hub';

const TIME_LIMIT_MS = 10_000;

/** Both configuration services answer in this envelope. */
export interface ServiceAnswer {
  errNo?: number;
  data?: Record<string, unknown>;
}

/** Resolves to the answer's parsed JSON body, and rejects if there is none. */
export type PostForJson = (url: string, form: FormData, headers?: Record<string, string>) => Promise<unknown>;

export const postForJson: PostForJson = async (url, form, headers = {}) => {
  const response = await netRequest(url, { method: 'POST', body: form, headers, timeout: TIME_LIMIT_MS });
  return JSON.parse(await response.text());
};

/** Never rejects: resolves to `null` if there is no answer that can be read. */
export async function requestService(
  sendRequest: () => Promise<unknown>,
  failureText: string,
): Promise<ServiceAnswer | null> {
  try {
    const answer = await sendRequest();
    if (typeof answer !== 'object' || answer === null)
      throw new Error(`not a record: ${JSON.stringify(answer)}`);
    const serviceAnswer = answer as ServiceAnswer;
    // An answer with an error number is logged, but its data, if it has any, is still used.
    if (serviceAnswer.errNo !== 0) GrayControlLog.error(failureText, JSON.stringify(serviceAnswer));
    return serviceAnswer;
  } catch (error) {
    GrayControlLog.error(failureText, error);
    return null;
  }
}

/** Id of the student. Until the first sign-in of a run it is that of the last run. The state hub has "0" for nobody. */
export function getSignedInUid(): string | number | undefined {
  const uid = appState.getState(STATE.USER.UID);
  return String(uid) === '0' ? undefined : uid;
}

export function toFormFields(fields: Record<string, unknown>): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) form.append(name, String(value ?? ''));
  return form;
}

/** A request for one setting by its name. The caller's handler turns the service's data into the value. */
export interface OneKeyQuery<T = unknown> {
  queryKey: string;
  /** Keeps the value for later queries; on unless set to false. */
  autoSave?: boolean;
  resultHandle?: (data: Record<string, unknown> | undefined) => T | undefined;
}

/**
 * Converts an answer's data by the query's handler, and keeps the result under the query's key. `null` without data.
 */
export function convertAndSaveAnswer<T>(
  { queryKey, autoSave = true, resultHandle }: OneKeyQuery<T>,
  data: ServiceAnswer['data'],
  save: (values: Record<string, unknown>) => void,
): T | null | undefined {
  if (!data) return null;
  const result = resultHandle?.(data);
  if (result !== undefined && autoSave) save({ [queryKey]: result });
  return result;
}
