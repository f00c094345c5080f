/**
 * The hosts that count events on pages: rules, masking, collector, the testers' platform. Also a page with the
 * analytics package, which starts by itself there.
 */
import { readFile } from 'node:fs/promises';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { FAULTY_ANSWERS, type Misbehaviour } from '../misbehaviour';
import type { Peer, Route, ServiceAnswer, ServiceRequest } from '../server';
import { courseRules } from './courses-page/rules';

type Host = 'index' | 'rules' | 'switch' | 'collector' | 'tracking';

export const analytics = {
  /** 0: pages send telephone numbers as they are; otherwise masked. */
  state: 0,
  /** The edition of the rules. */
  md5: 'first',
  /** The events that a tester's run tests. */
  points: [{ point_name: 'course_clicked' }] as { point_name: string }[],
  faults: {} as Partial<Record<Host, Misbehaviour>>,
};

/** The platform refuses a tester's run with any other code. */
const CONNECT_CODE = 27;

const createHostRoute = (host: Host, method: string, path: string | RegExp, answer: Answerer): Route => ({
  method,
  path,
  answer: request => {
    const fault = analytics.faults[host];
    return fault ? FAULTY_ANSWERS[fault] : answer(request);
  },
});
type Answerer = (request: ServiceRequest) => ServiceAnswer;

function beginRun(request: ServiceRequest): ServiceAnswer {
  const { cuid } = request.json<{ cuid: number }>();
  if (cuid !== CONNECT_CODE) return { body: { errNo: 7, errStr: '连接码无效' } };
  return { body: { errNo: 0, errStr: '', data: analytics.points } };
}

const pathOf = (name: string) => fileURLToPath(new URL(name, import.meta.url));

export const peer: Peer = {
  name: 'analytics',
  routes: [
    createHostRoute('switch', 'GET', /^\/stats\/EncodeSwitch(\.test)?\.json$/, () => ({
      body: { state: analytics.state },
    })),
    createHostRoute('index', 'GET', /^\/stats\/courses(\.test)?\.json$/, ({ origin }) => ({
      body: {
        fileName: `${origin}/stats/files/courses.json`,
        md5: analytics.md5,
        plat: 'courses',
        conVersion: '3',
      },
    })),
    createHostRoute('rules', 'GET', '/stats/files/courses.json', () => ({ body: { rules: courseRules } })),
    createHostRoute('collector', 'GET', /^\/nlogtj\/h5(_test|_tool_test)?$/, () => ({ status: 204 })),
    createHostRoute('tracking', 'POST', '/qel-track/config-center/sdkGetTagPointsByCuid', beginRun),
    createHostRoute('tracking', 'POST', '/qel-track/config-center/grabBagReportUrl', () => ({
      body: { errNo: 0 },
    })),
    {
      method: 'GET',
      path: '/static/autotrack/qmvDemo/h5_vision.js',
      answer: () => ({
        headers: { 'content-type': 'text/javascript' },
        body: `document.body.style.outline = '3px solid #d4380d';`,
      }),
    },
    {
      method: 'GET',
      path: '/student/courses',
      answer: async () => ({
        headers: { 'content-type': 'text/html; charset=utf-8' },
        body: await readFile(pathOf('./courses-page/index.html')),
      }),
    },
    {
      method: 'GET',
      path: '/student/courses/analytics.js',
      answer: async () => {
        const entry = pathOf('../../sdk/analytics/index.ts');
        const { outputFiles } = await build({
          entryPoints: [entry],
          bundle: true,
          globalName: 'QelAnalytics',
          charset: 'utf8',
          write: false,
        });
        return { headers: { 'content-type': 'text/javascript' }, body: outputFiles[0]!.text };
      },
    },
  ],
  control(change) {
    Object.assign(analytics, change);
  },
};
