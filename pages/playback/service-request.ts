/** Requests of the older pages to the service that they come from. They fail if the page comes from the disk. */
export interface ApiRequest<Key extends string> {
  method?: 'get' | 'post';
  /** A key of the table of paths. */
  url: Key;
  params?: Record<string, unknown>;
  data?: BodyInit;
}
/** `errNo` is 0 when all went well. */
export interface ApiAnswer<Data = unknown> {
  errNo: number;
  data: Data;
}

/** Parameters that tell which client a request comes from. The request's own ones override them. */
function readCommonParameters(): Record<string, unknown> {
  const hasTips = location.search.includes('__tips__');
  return {
    os: 'stuwin',
    vc: localStorage.getItem('vsCode'),
    vcname: localStorage.getItem('versionName'),
    ...(hasTips && { __tips__: 1 }),
  };
}

export function createApiRequest<Key extends string>(
  paths: Readonly<Record<Key, string>>,
  timeoutMs?: number,
) {
  async function apiRequest<Data>({
    method = 'get',
    url,
    params,
    data,
  }: ApiRequest<Key>): Promise<ApiAnswer<Data>> {
    const address = new URL(paths[url], location.origin);
    for (const [name, value] of Object.entries({ ...readCommonParameters(), ...params })) {
      address.searchParams.set(name, String(value ?? ''));
    }
    const signal = timeoutMs ? AbortSignal.timeout(timeoutMs) : undefined;
    // `keepalive` lets a last request, such as a mark, outlive its page. With a body it may be too large for that.
    return (await fetch(address, { method, body: data, signal, keepalive: !data })).json();
  }
  /** Waits for several answers. */
  apiRequest.all = <Answers extends readonly unknown[]>(requests: [...Answers]) => Promise.all(requests);
  return apiRequest;
}
