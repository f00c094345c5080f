/**
 * Pages with an SDK run in the installed browser: in a phone's app, in a page that passes their actions on, and without
 * either.
 */
import { execFile } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { PATIENCE } from '../../driver/patience';
import { buildSdkWithoutTypes, SDKS } from '../../scripts/sdks';
import { findBrowser, findBrowserBinary } from '../../src/shell/engine/find-browser';
import { createFolder } from '../support/real-shell';

const folder = createFolder();
const htmlByPath = new Map<string, string>();
let server: Server;

beforeAll(async () => {
  await Promise.all([
    ...Object.keys(SDKS).map(name => buildSdkWithoutTypes(name, join(folder, name))),
    build({
      entryPoints: [fileURLToPath(new URL('./phone.ts', import.meta.url))],
      outfile: join(folder, 'phone.js'),
      bundle: true,
    }),
  ]);
  server = createServer(({ url = '' }, response) => {
    const html = htmlByPath.get(url.split('?')[0]!);
    response.setHeader('content-type', `${html ? 'text/html' : 'text/javascript'}; charset=utf-8`);
    if (html) response.end(html);
    else if (url.endsWith('.js')) response.end(readFileSync(join(folder, url)));
    else response.writeHead(404).end();
  });
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve));
});
afterAll(() => {
  server.close();
  // A browser that has just printed its page may still write into its folder.
  rmSync(folder, { recursive: true, force: true, maxRetries: 5, retryDelay: 200 });
});

const PHONE_USER_AGENT = 'Mozilla/5.0 (Linux; Android 12) velmora_vc/300';
const USER_AGENTS = {
  'an app that takes messages': `${PHONE_USER_AGENT} jsBridge_isNewJsBridge/1 jsBridge_vc/2.3.4 jsBridge_os_version/12.0`,
  'an app that sees addresses': PHONE_USER_AGENT,
  'a page that relays': 'Mozilla/5.0 (Windows NT 6.1; WOW64) V_elmora_vc/273 V_elmora_vcname/6.7.0',
  'a plain browser': 'Mozilla/5.0 (Windows NT 10.0) Chrome/120.0',
};
type Host = keyof typeof USER_AGENTS;

interface PageReport {
  title: string;
  asked: unknown[];
  failures: string[];
}

const RELAY_SCRIPT = `
  window.asked = [];
  window.h5PluginAction = (action, { hybrid_sdk_framekey: key, ...data } = {}, done) => {
    asked.push(['relay', action, data]);
    if (done) setTimeout(() => done({ isLogin: 1, data: { name: 'Lin' } }));
  };`;
const WATCH_SCRIPT = `
  window.asked = [];
  window.failures = [];
  onerror = message => void failures.push(String(message));
  onunhandledrejection = ({ reason }) => void failures.push(String(reason));`;
/** Writes what was seen into the page, long after it has loaded. In the browser's virtual time that takes no time. */
const REPORT_SCRIPT = `setTimeout(() => {
  const page = window.frames[0]?.failures ? window.frames[0] : window;
  document.body.textContent = JSON.stringify({ title: page.document.title, asked, failures: page.failures });
}, 4000);`;
const createScriptTag = (code: string) => `<script>${code}</script>`;

/** Opens the page in a browser that plays this host, and returns what was seen there. */
async function readReport(host: Host, name: string, body: string): Promise<PageReport> {
  const isRelayed = host === 'a page that relays';
  const watchedHtml = `${createScriptTag(WATCH_SCRIPT)}<script src="/phone.js"></script>${body}`;
  htmlByPath.set(
    `/${name}/page.html`,
    isRelayed ? watchedHtml : `${watchedHtml}<body>${createScriptTag(REPORT_SCRIPT)}`,
  );
  htmlByPath.set(
    `/${name}/around.html`,
    `<body>${createScriptTag(RELAY_SCRIPT)}<iframe src="page.html"></iframe>${createScriptTag(REPORT_SCRIPT)}`,
  );
  // On a local address the SDKs ask the developer's own server.
  const { port } = server.address() as AddressInfo;
  const address = `http://pages.velmora.example:${port}/${name}/${isRelayed ? 'around' : 'page'}.html`;
  const { stdout } = await promisify(execFile)(
    findBrowserBinary(findBrowser()!),
    [
      '--headless',
      '--no-sandbox',
      '--disable-gpu',
      `--user-data-dir=${mkdtempSync(join(folder, 'browser-'))}`,
      '--host-resolver-rules=MAP *.velmora.example 127.0.0.1',
      '--virtual-time-budget=10000',
      `--user-agent=${USER_AGENTS[host]}`,
      '--dump-dom',
      address,
    ],
    { timeout: 30_000 * PATIENCE },
  );
  const reportJson = /<body>(\{.*\})<\/body>/s.exec(stdout)?.[1];
  if (!reportJson) throw new Error(`the page has told nothing: ${stdout}`);
  return JSON.parse(reportJson.replaceAll('&lt;', '<').replaceAll('&gt;', '>').replaceAll('&amp;', '&'));
}

const readExample = (name: string) =>
  /```html\n(.*?)```/s.exec(
    readFileSync(new URL(`../../sdk/${name}/README.md`, import.meta.url), 'utf8'),
  )![1]!;

test.for(Object.keys(SDKS))('the package "%s" can be loaded by a server that renders pages', async name => {
  await promisify(execFile)(process.execPath, [join(folder, name, 'index.js')]);
});

const NO_APP_REPORT = { title: 'No app around this page', asked: [] };
const TOAST = ['toast', { text: 'Welcome back' }];
/** The message by which a page tells the app that it has loaded. */
const SHOWN = ['message', 'core_removeLoading'];

test.for<[string, Host, Omit<PageReport, 'failures'>]>([
  // None of the analytics hosts can be reached in this test. The page must not notice that.
  ['analytics', 'a plain browser', { title: 'Courses', asked: [] }],
  ['page-bridge', 'a plain browser', { title: 'No classroom around this page', asked: [] }],
  ['front-utils', 'a plain browser', { title: '请求错误,未找到该资源', asked: [] }],
  ['hybrid', 'a plain browser', NO_APP_REPORT],
  [
    'hybrid',
    'an app that sees addresses',
    {
      title: 'Lin',
      asked: [
        ['address', ...TOAST],
        ['address', 'getuserinfo', {}],
      ],
    },
  ],
  [
    'hybrid',
    'a page that relays',
    {
      title: 'Lin',
      asked: [
        ['relay', ...TOAST],
        ['relay', 'getuserinfo', {}],
      ],
    },
  ],
  ['page', 'a plain browser', NO_APP_REPORT],
  [
    'page',
    'an app that takes messages',
    {
      title: 'Signed in',
      asked: [
        ['message', 'core_isLogin', {}],
        [...SHOWN, {}],
      ],
    },
  ],
  ['page', 'an app that sees addresses', { title: 'Signed in', asked: [['address', 'core_isLogin', {}]] }],
  ['page', 'a page that relays', { title: 'Signed in', asked: [['relay', 'core_isLogin', {}]] }],
  ['older-page', 'a plain browser', NO_APP_REPORT],
  ['older-page', 'a page that relays', { title: 'Signed in', asked: [['relay', 'core_isLogin', {}]] }],
  [
    'older-page',
    'an app that takes messages',
    {
      title: 'Signed in',
      asked: [
        ['message', 'core_isLogin', null],
        [...SHOWN, null],
      ],
    },
  ],
])("the README's example of %s works in %s", async ([name, host, expected]) => {
  expect(await readReport(host, name, readExample(name))).toMatchObject({ ...expected, failures: [] });
});

test('students can close the error page of a failed request, because it may fail to load, too', async () => {
  const code = `FrontUtils.$http({ method: 'get', url: '/gone' }, {}, { strongPrompt: true }).catch(() => {
    const before = frames.length;
    document.querySelector('button').click();
    document.title = before + ' frame, then ' + frames.length;
  });`;
  const html = `<script src="script.js"></script>${createScriptTag(code)}`;
  expect((await readReport('a plain browser', 'front-utils', html)).title).toBe('1 frame, then 0');
});
