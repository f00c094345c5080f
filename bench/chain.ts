/**
 * What the client itself adds to a request on its way out and back: the request chain over a page of 300 resources,
 * with 200 patterns in the request-domain rules and log files as in the running client.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { LogFiles } from '../src/base/log/log-files';
import type { FileLevel } from '../src/base/log/logger';
import { LocalPackageStep } from '../src/network/interception/local-package-step';
import { RequestInterceptor } from '../src/network/interception/request-interceptor';
import { urlSteps } from '../src/network/interception/url-steps';
import { DoubleCloudCore } from '../src/network/rules/double-cloud-core';
import { HookChain } from '../src/shell/network/request-hooks';
import type { Page, RequestDetails, ResourceType } from '../src/shell/types';

const RESOURCES = 300;
const PATTERNS = 200;
const ROUNDS = 50;
/** Milliseconds for each request. */
export const LIMIT = 0.1;

const frame = { isMainFrame: true, url: 'https://page.test/static/fe/room/index.html', around: [] };
const TYPES: readonly ResourceType[] = ['xhr', 'script', 'image', 'stylesheet', 'other', 'image'];

/** The median over all rounds, in milliseconds for each request. */
export async function measureChain(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'chain-'));
  const print = console.log;
  const file = (name: string) => join(folder, name);
  const logs = { simple: file('simple.log'), fe: file('fe.log'), http: file('http.log') };
  const files = new LogFiles({ ...logs, everything: false, userId: () => 'u1' });
  console.log = (category, level, ...values) => files.write(String(category), level as FileLevel, values);
  try {
    const hooks = clientHooks();
    const rounds: number[] = [];
    for (let round = 0; round < ROUNDS; round++) rounds.push(await loadPage(hooks, round));
    return rounds.sort((a, b) => a - b)[ROUNDS / 2]! / RESOURCES;
  } finally {
    console.log = print;
    rmSync(folder, { recursive: true });
  }
}

function clientHooks(): HookChain {
  const hooks = new HookChain();
  const patterns = Array.from({ length: PATTERNS }, (_, index) => `/service-${index}/`);
  const rules = JSON.stringify([{ cfg: [{ domain: 'new.test', patterns }] }]);
  const core = new DoubleCloudCore({ read: () => rules, write: () => {} });
  const cached = { module: 'room', moduleCached: true, page: 'index.html', pageCached: true };
  const packages = new LocalPackageStep({
    getPrefixPath: () => '/static/fe',
    getModuleCachedInfo: () => cached,
    urlReplace: () => '',
  });
  new RequestInterceptor({
    network: { hooks, cookies: { flush: async () => {} } as never },
    steps: urlSteps({
      appHost: () => 'https://app.test',
      appId: () => 'me',
      localPort: () => 8889,
      localPackage: (url, request) => packages.localStaticsMatch(url, request),
      replaceRules: url => core._replaceRules(url),
      xunjian: false,
    }),
    headerSettings: () => ({ appId: 'me', openPreview: false }),
    detectURL: async () => {},
    recovery: { cacheError: async () => {} },
  }).initIntercept();
  return hooks;
}

async function loadPage(hooks: HookChain, round: number): Promise<number> {
  const start = performance.now();
  for (let index = 0; index < RESOURCES; index++) {
    const details: RequestDetails = {
      id: `${round}.${index}`,
      url: `https://page.test/service-${index}/part-${index}/file?v=${index}`,
      method: 'GET',
      resourceType: TYPES[index % TYPES.length]!,
      referrer: frame.url,
      page: {} as Page,
      frame,
      timestamp: 0,
    };
    const { redirectURL } = await hooks.depart(details, { accept: '*/*' });
    const last = redirectURL ? { ...details, url: redirectURL } : details;
    if (redirectURL) await hooks.depart(last, { accept: '*/*' });
    await hooks.arrive(last, 200, { 'content-type': ['text/plain'] });
    hooks.completed(last, 200, false);
  }
  return performance.now() - start;
}

if (process.argv[1]?.endsWith('chain.ts')) {
  console.log(`request chain: ${(await measureChain()).toFixed(4)} ms a request, limit ${LIMIT} ms`);
}
