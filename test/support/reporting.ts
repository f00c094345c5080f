/** Replaces `netRequest` and the persisted store in unit tests. The product never imports this file. */
import type { NetRequestOptions, NetResponse } from '../../src/base/http/net-request';
import { StoreDocument } from '../../src/base/store/store-document';

export interface SentRequest {
  url: URL;
  record: Record<string, unknown>;
}

/** What `netRequest` was asked, and how it answers. */
export const fakeNetwork = {
  sentRequests: [] as SentRequest[],
  answer: async (_url: URL): Promise<{ status: number; body: string }> => ({
    status: 200,
    body: '{"errNo":0}',
  }),
};

export async function netRequest(url: string, options: NetRequestOptions = {}): Promise<NetResponse> {
  const address = new URL(url);
  fakeNetwork.sentRequests.push({ url: address, record: JSON.parse(String(options.body ?? '{}')) });
  const { status, body } = await fakeNetwork.answer(address);
  const response = new Response(body, { status });
  return {
    status,
    statusCode: status,
    ok: response.ok,
    headers: {},
    url,
    body: response.body,
    text: () => response.text(),
    json: () => response.json(),
    bytes: async () => new Uint8Array(await response.arrayBuffer()),
  };
}

/** The persisted store, in memory. */
export const localData = new StoreDocument();
