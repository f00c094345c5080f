/** Takes the client's reports, logs and recordings, and answers when it checks its clock or whether it is online. */
import { AwsV4Signer } from 'aws4fetch';
import { FAULTY_ANSWERS, type Misbehaviour } from '../misbehaviour';
import type { Peer, ServiceAnswer, ServiceRequest } from '../server';

const credentials = {
  tmpSecretID: 'stand-in-id',
  tmpSecretKey: 'stand-in-secret',
  sessionToken: 'stand-in-session',
};

type CollectorName = 'batch' | 'metric' | 'apm' | 'crash' | 'token' | 'record' | 'storage';
/** How each collector fails. A collector that isn't named here answers normally. */
type CollectorFaults = Partial<Record<CollectorName, Misbehaviour>>;
let faults: CollectorFaults = {};

/** What has been put into storage, by path. */
export const storedFiles = new Map<string, Buffer>();

const createCollectorRoute = (
  collectorName: CollectorName,
  method: string,
  path: string | RegExp,
  answer: Answerer,
) => ({
  method,
  path,
  answer: (request: ServiceRequest) => faultyAnswerOf(collectorName) ?? answer(request),
});
type Answerer = (request: ServiceRequest) => ServiceAnswer | Promise<ServiceAnswer>;

function faultyAnswerOf(collectorName: CollectorName): ServiceAnswer | undefined {
  const fault = faults[collectorName];
  return fault && FAULTY_ANSWERS[fault];
}

export const peer: Peer = {
  name: 'monitoring',
  routes: [
    createCollectorRoute('batch', 'POST', '/api/frontend/log/batch', () => ({ body: 'ok' })),
    createCollectorRoute('metric', 'POST', '/logmetric/log/batch', () => ({ body: { errNo: 0 } })),
    createCollectorRoute('apm', 'POST', '/apm/points', () => ({ body: { errNo: 0 } })),
    createCollectorRoute('crash', 'POST', /^\/(uploader\/v1\/crash)?$/, () => ({ body: { errNo: 0 } })),
    createCollectorRoute('token', 'GET', '/tuvolog/record/pass', giveToken),
    createCollectorRoute('record', 'POST', '/tuvolog/record/file', () => ({ body: { errNo: 0 } })),
    createCollectorRoute('storage', 'PUT', /^\/[^/]+\/[^/]+\/.+/, storeFile),
    {
      method: 'GET',
      path: /^\/stand-in-logs\//,
      answer: ({ path }) => ({ status: storedFiles.has(path) ? 200 : 404, body: storedFiles.get(path) }),
    },
    // Reachability and clock sites: an answer says "online" if its status is below 400. Its Date header tells the time.
    { method: 'GET', path: '/', answer: () => ({ body: 'here' }) },
  ],
  /** Makes collectors fail, as in `{"batch": "hang"}`. With an empty record all of them answer normally again. */
  control: change => {
    faults = change as CollectorFaults;
  },
};

function giveToken({ query }: ServiceRequest): ServiceAnswer {
  const isComplete = ['busname', 'rangekey', 'source', 'system', 'timekey', 'sign'].every(name =>
    query.get(name),
  );
  if (!isComplete) return { body: { errNo: 1, data: null } };
  const nowSeconds = Math.floor(Date.now() / 1000);
  const storage = { bucket: 'stand-in-logs', region: 'here', path: 'client/' };
  return {
    body: {
      errNo: 0,
      data: { ...credentials, ...storage, startTime: nowSeconds, expiredTime: nowSeconds + 1800 },
    },
  };
}

async function storeFile(request: ServiceRequest): Promise<ServiceAnswer> {
  if (!(await isSigned(request))) return { status: 403, body: 'the signature does not match' };
  storedFiles.set(request.path, request.body);
  return { headers: { location: request.origin + request.path } };
}

/** Signs the request again, with the headers that the client has signed, and compares. */
async function isSigned({ method, origin, path, headers }: ServiceRequest): Promise<boolean> {
  const { authorization = '', 'x-amz-date': datetime } = headers;
  const signedHeaders = /SignedHeaders=([^,]+)/.exec(authorization)?.[1]?.split(';') ?? [];
  const [, region] = /Credential=[^/]+\/\d+\/([^/]+)/.exec(authorization) ?? [];
  const signer = new AwsV4Signer({
    method,
    url: origin + path,
    headers: Object.fromEntries(
      signedHeaders.filter(name => name !== 'host').map(name => [name, headers[name] ?? '']),
    ),
    accessKeyId: credentials.tmpSecretID,
    secretAccessKey: credentials.tmpSecretKey,
    sessionToken: credentials.sessionToken,
    service: 's3',
    region,
    datetime,
  });
  return (await signer.sign()).headers.get('authorization') === authorization;
}
