/** Requests of the older pages to the service that they come from. On a page from the disk nobody answers them. */
export interface ApiRequest<Key extends string> {
  method?: 'get' | 'post';
  /** A row of the table of paths. */
  url: Key;
  params?: Record<string, unknown>;
  data?: BodyInit;
}
/** `errNo` is 0 when all went well. */
export interface ApiAnswer<Data = unknown> {
  errNo: number;
  data: Data;
}

/** Each request tells which client it comes from; what it says itself counts more. */
function commonParameters(): Record<string, unknown> {
  const isTips = location.search.includes('__tips__');
  return {
    os: 'stuwin',
    vc: localStorage.getItem('vsCode'),
    vcname: localStorage.getItem('versionName'),
    ...(isTips && { __tips__: 1 }),
  };
}

export function createApiRequest<Key extends string>(paths: Readonly<Record<Key, string>>, timeout?: number) {
  return async <Data>({ method = 'get', url, params, data }: ApiRequest<Key>): Promise<ApiAnswer<Data>> => {
    const address = new URL(paths[url], location.origin);
    for (const [name, value] of Object.entries({ ...commonParameters(), ...params })) {
      address.searchParams.set(name, String(value ?? ''));
    }
    const signal = timeout ? AbortSignal.timeout(timeout) : undefined;
    // The last requests outlive their page, such as a mark. One that has a body may be too large for that.
    return (await fetch(address, { method, body: data, signal, keepalive: !data })).json();
  };
}
