import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import { studentAppConfig } from '../../config';
import { CloudRulesTmpKey } from '../../vocabulary';
import { DoubleCloudRules } from './double-cloud';
import { DoubleCloudCore } from './double-cloud-core';
import type { CloudRuleSet } from './rule-sets';
import { RulesFile } from './rules-file';

let folder: string;
let path: string;
let storedText: string | undefined;
const store = {
  read: () => storedText,
  write: (value: string) => {
    storedText = value;
  },
};

beforeEach(async () => {
  studentAppConfig._bootstrap();
  folder = await mkdtemp(join(tmpdir(), 'rules-'));
  path = join(folder, 'Temp/rules.tmp');
  storedText = undefined;
});
afterEach(() => rm(folder, { recursive: true }));

describe('applying rules', () => {
  const core = new DoubleCloudCore({
    read: () =>
      JSON.stringify([
        { cfg: [{ domain: 'class.test:81', patterns: ['/liveui/'] }, { domain: 'none.test' }] },
        { cfg: [{ domain: 'all.test', patterns: [''] }] },
        // What the service may send by mistake.
        ...[
          {},
          null,
          { cfg: 'x' },
          { cfg: [null, { patterns: ['/goods/'] }, { domain: 'a b', patterns: ['/goods/'] }] },
        ],
        { cfg: [{ domain: 'main.test', patterns: ['/liveui/', '/goods/'] }] },
      ]),
  } as typeof store);

  test.each([
    ['https://old.test:8443/liveui/a?b=/goods/#c', 'https://class.test:81/liveui/a?b=/goods/#c'],
    ['http://old.test/goods/a', 'http://main.test/goods/a'],
    ['https://old.test//liveui//a?u=https://x/y', 'https://class.test:81/liveui/a?u=https://x/y'],
    ['http://t/goods/t', 'http://main.test/goods/t'],
    ['https://old.test/a/liveui/', undefined],
    ['https://old.test', undefined],
    ['no address', undefined],
    ['', undefined],
  ])('%s becomes %s', (url, expected) => {
    expect(core._replaceRules(url)).toBe(expected);
  });

  test('_matchHost returns the rule that contains exactly the given pattern', () => {
    expect(core._matchHost('/goods/')).toMatchObject({ domain: 'main.test' });
    expect(core._matchHost('/goods')).toEqual({});
  });
});

describe('the rules file', () => {
  const readDocument = async () => JSON.parse(await readFile(path, 'utf8'));
  const rule = (domain: string, ...patterns: string[]) => ({ domain, patterns });

  test('two groups that are written at the same time are both saved, and adjacent rules of a domain merged', async () => {
    const file = new RulesFile(path);
    const set = { cfg: [rule('A', '/a/'), rule('A', '/b/'), rule('B', '/c/'), rule('A', '/d/')] };
    await Promise.all([
      file.wirteRulesFile(set, CloudRulesTmpKey.Nostrel),
      file.wirteRulesFile({ cfg: [rule('C', '/e/')] }, CloudRulesTmpKey.Course),
    ]);
    expect(await readDocument()).toEqual({
      rule: [
        { from: 'nostrel', group: [rule('A', '/a/', '/b/'), rule('B', '/c/'), rule('A', '/d/')] },
        { from: 'course', group: [rule('C', '/e/')] },
      ],
    });
    expect(set.cfg[0]!.patterns).toEqual(['/a/']);
  });

  test('a damaged rules file is replaced at most three times', async () => {
    const file = new RulesFile(path);
    await file.wirteRulesFile({}, CloudRulesTmpKey.Course);
    for (const damage of ['{', '{}', 'null', '{']) {
      await writeFile(path, damage);
      await file.wirteRulesFile({ cfg: [rule('C', '/e/')] }, CloudRulesTmpKey.Course);
      if (damage !== 'null') continue;
      expect((await readDocument()).rule[1].group).toEqual([rule('C', '/e/')]);
    }
    expect(await readFile(path, 'utf8')).toBe('{');
  });
});

describe('fetching rules', () => {
  const frontRules: CloudRuleSet = { cfg: [{ domain: 'front', patterns: ['/f/'] }] };
  const courseRules: CloudRuleSet = { cfg: [{ domain: 'course', patterns: ['/c/'] }] };
  let now: number;
  let isOffline: boolean;
  let uid: string;
  let answerRequest: (url: string) => unknown;
  let requests: { url: string; fields?: Record<string, string> }[];

  beforeEach(() => {
    now = 1_000_000;
    isOffline = false;
    uid = '1001';
    requests = [];
    answerRequest = url => ({ errNo: 0, data: url.includes('front') ? frontRules : courseRules });
  });

  const createRules = () =>
    new DoubleCloudRules({
      store,
      // A disk that is slow holds nobody up.
      file: { wirteRulesFile: () => new Promise(() => {}) } as unknown as RulesFile,
      request: async (url, fields) => {
        requests.push({ url, fields });
        return answerRequest(url);
      },
      isOffline: () => isOffline,
      hasNetwork: async () => !isOffline,
      readAppInfo: () => ({ uid, version: '1' }),
      now: () => now,
    });

  const storedDomains = () =>
    (JSON.parse(storedText!) as CloudRuleSet[]).map(({ cfg }) => cfg?.[0]?.domain ?? 'empty');

  test('the rules are fetched at the start, and then only if the last time was more than 500 ms ago', async () => {
    const rules = createRules();
    await rules.initLocalRules();
    expect(storedDomains()).toEqual(['front', 'api.velmora.example']);
    await rules.updateBeforeClassRules();
    expect(requests).toHaveLength(1);
    now += 501;
    await rules.updateBeforeClassRules();
    expect(requests).toHaveLength(2);
  });

  test.each([
    ['0', undefined],
    ['1001', { uid: '1001' }],
  ])('the rules of the student "%s" are requested with the fields %j', async (studentId, fields) => {
    uid = studentId;
    await createRules().initLocalRules();
    expect(requests).toMatchObject([{ fields }]);
  });

  test('the rules of a class are fetched even after an offline start, and apply until the class ends', async () => {
    isOffline = true;
    const rules = createRules();
    await rules.initLocalRules();
    expect(await rules.getCourseRules([1, '{"enter":"https://h/room?lessonId=5&courseId=6"}'])).toBe(true);
    expect(storedDomains()).toEqual(['course', 'empty', 'api.velmora.example']);
    expect(requests[0]!.fields).toMatchObject({
      lessonId: '5',
      courseId: '6',
      uid: '1001',
      platfromId: '1',
      appId: '',
    });
    rules.removeCourseRules();
    rules.removeCourseRules();
    expect(storedDomains()).toEqual(['empty', 'api.velmora.example']);
  });

  test('the rules of a sign-in that is still under way do not replace those of the class', async () => {
    const rules = createRules();
    await rules.initLocalRules();
    await rules.getCourseRules({ lessonId: 5, courseId: 6 });
    now += 501;
    await rules.updateBeforeClassRules();
    expect(storedDomains()).toEqual(['course', 'front', 'api.velmora.example']);
  });

  test('a lesson without rules of its own can be entered', async () => {
    const rules = createRules();
    await rules.initLocalRules();
    answerRequest = () => ({ errNo: 0, data: [] });
    expect(await rules.getCourseRules({ lessonId: 1, courseId: 2 })).toBe(true);
    expect(storedDomains()).toEqual(['empty', 'front', 'api.velmora.example']);
  });

  test('a clock that was set back does not keep the student out', async () => {
    const rules = createRules();
    expect(await rules.getCourseRules({ lessonId: 1, courseId: 2 })).toBe(true);
    now -= 3_600_000;
    expect(await rules.getCourseRules({ lessonId: 1, courseId: 2 })).toBe(true);
  });

  test.each([
    ['does not answer', () => new Promise(() => {})],
    ['has no rules', () => ({ detail: 'Not Found' })],
    ['has lost the host of the rules', () => Promise.reject(new Error('refused'))],
  ])('a student can enter a class with the last rules if the service %s', async (_, answerOnce) => {
    const rules = createRules();
    await rules.initLocalRules();
    answerRequest = answerOnce;
    expect(await rules.getCourseRules({ lessonId: 1, courseId: 2 })).toBe(true);
    expect(storedDomains()).toEqual(['front', 'api.velmora.example']);
  });

  test('a student without a network cannot enter a class', async () => {
    isOffline = true;
    answerRequest = () => Promise.reject(new Error('no network'));
    await expect(createRules().getCourseRules({ lessonId: 1, courseId: 2 })).rejects.toThrow('no network');
  });

  test('a local classroom needs no rules', async () => {
    expect(await createRules().getCourseRules([1, 'file:///C:/room.html'])).toBe(true);
    expect(requests).toEqual([]);
  });

  test('a student cannot enter a class whose rules the service refuses, and the last rules stay', async () => {
    const rules = createRules();
    await rules.initLocalRules();
    answerRequest = () => ({ errNo: 3 });
    expect(await rules.getCourseRules({ lessonId: 1, courseId: 2 })).toBe(false);
    expect(await rules.getCourseRules({ lessonId: 1, courseId: 2 })).toBeUndefined();
    expect(storedDomains()).toEqual(['front', 'api.velmora.example']);
  });

  test.each([
    ['no answer', () => Promise.reject(new Error('no network'))],
    ['an answer without rules', () => ({ errNo: 0, data: null })],
  ])('with %s start and sign-in go on, and the rules in force stay', async (_, answerOnce) => {
    answerRequest = answerOnce;
    const rules = createRules();
    await rules.initLocalRules();
    now += 1000;
    await rules.updateBeforeClassRules();
    expect(storedDomains()).toEqual(['api.velmora.example']);
  });
});
