/** An error with a text for the student. An answer of the service has such a text if its `errNo` isn't 0. */
class ServiceError extends Error {}

const ANSWER_LIMIT_MS = 8000;

const CUT_OFF_MESSAGE = '网络好像断开了，请检查后再试';
const NO_ANSWER_MESSAGE = '服务器好久没有回应，请稍后再试';
const BROKEN_MESSAGE = '服务器暂时出了点问题，请稍后再试';

/** Sends a request to the service. Whatever goes wrong, it rejects with a message that can be shown to the student. */
export async function request<T>(path: string, body?: unknown, limitMs = ANSWER_LIMIT_MS): Promise<T> {
  const { errNo, errMsg, data } = await fetchAnswer(path, body, limitMs);
  if (errNo !== 0) throw new ServiceError(errMsg || BROKEN_MESSAGE);
  return data;
}

async function fetchAnswer(path: string, body: unknown, limitMs: number) {
  const signal = AbortSignal.timeout(limitMs);
  try {
    const response = await fetch(`/student/api/${path}`, {
      method: body === undefined ? 'GET' : 'POST',
      headers: { 'content-type': 'application/json' },
      body: body === undefined ? undefined : JSON.stringify(body),
      signal,
    });
    return await response.json();
  } catch (error) {
    if (signal.aborted) throw new ServiceError(NO_ANSWER_MESSAGE);
    // A response that is no JSON comes from something between the student and the service, such as a proxy.
    throw new ServiceError(error instanceof SyntaxError ? BROKEN_MESSAGE : CUT_OFF_MESSAGE);
  }
}
