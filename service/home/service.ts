/** The service's answers carry errNo 0, or a text that a student can read. */
export class ServiceError extends Error {}

export async function ask<T>(path: string, body?: unknown): Promise<T> {
  const answer = await fetch(`/student/api/${path}`, {
    method: body === undefined ? 'GET' : 'POST',
    headers: { 'content-type': 'application/json' },
    body: body === undefined ? undefined : JSON.stringify(body),
  }).then(
    response => response.json(),
    () => ({ errNo: -1, errMsg: '网络好像断开了，请检查后再试' }),
  );
  if (answer.errNo !== 0) throw new ServiceError(answer.errMsg);
  return answer.data;
}
