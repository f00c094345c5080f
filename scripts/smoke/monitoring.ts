/**
 * Checks the reports and logs that the service has got during the steps before. These steps begin when the client has
 * ended, and start one that takes itself for installed: a client that runs from a checkout doesn't send its logs.
 */
import { strict as assert } from 'node:assert';
import { spawnSync } from 'node:child_process';
import { copyFile, readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, extname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { openPromise } from 'yauzl';
import { DrivenClient } from '../../driver/client';
import type { Service } from '../../service/server';
import {
  type Context,
  HOME_PAGE,
  listStoredFiles,
  type Step,
  settingsFolderOf,
  waitForRequest,
} from './context';

export const monitoringSteps: Step[] = [
  ['the service knows how long each start took', checkStartUpMarks],
  ['an installed client sends the logs of the run before', sendLogs],
  ['an installed client sends its count of page calls', checkCallCounts],
  ['every report has all its fields in the right format', checkReports],
];

type Fields = Record<string, unknown>;

async function checkStartUpMarks({ service }: Context) {
  const starts = findPoints(service, 'setup_app_perfromance_time');
  assert(starts.length > 0, 'there is a point of a start');
  // A start has a type of room if this test has entered a class before the home window came into sight.
  const durations = starts.map(({ CPUNum, totalmem, platformName, systemVer, roomType: _, ...marks }) => {
    assert(Number(CPUNum) > 0 && Number(totalmem) > 0 && platformName && systemVer);
    const times = Object.values(marks) as number[];
    // Of the 17 marks, the one for a ready document may be missing: after some time the window is shown without it.
    assert(times.length >= 16);
    assert.deepEqual(
      times,
      times.toSorted((a, b) => a - b),
    );
    return `${Math.round(times.at(-1)! - times[0]!)} ms`;
  });
  return `from the first import to the home window: ${durations.join(', ')}`;
}

async function sendLogs(context: Context) {
  const { service, env, homeFolder } = context;
  const logFolder = dirname((await listStoredFiles(context)).find(path => path.endsWith('simple.log'))!);
  const expectedFiles = await readTexts(logFolder);
  await makeCountsOlder(join(settingsFolderOf(context), 'config.json'));

  // The client takes itself for an installed one if its program has another name than Node's.
  const execPath = join(homeFolder, `velmora${extname(process.execPath)}`);
  await copyFile(process.execPath, execPath);
  const client = new DrivenClient({ env, execPath });
  try {
    const { id } = await client.findPage(HOME_PAGE);
    await client.run(id, `DacetClient.invokeMethod('upLoadHealthLog', '{"traceRoutes":"none"}')`);
    const { body } = await waitForRequest(service, '/tuvolog/record/file');
    const { fileUrl, uID } = JSON.parse(body);
    assert(uID > 0, 'the logs are those of a student');
    const zipPath = join(homeFolder, 'logs.zip');
    await writeFile(zipPath, Buffer.from(await (await fetch(fileUrl)).arrayBuffer()));
    assert.deepEqual(await unzip(zipPath), expectedFiles);
    return `${Object.keys(expectedFiles).length} files`;
  } finally {
    await client.quit();
  }
}

/** Gives today's counts an older date, because the client sends them only when it starts on another day. */
async function makeCountsOlder(storePath: string) {
  const settings = JSON.parse(await readFile(storePath, 'utf8'));
  const counts = settings.DAY_TRACK_STATS_DATA ?? {};
  settings.DAY_TRACK_STATS_DATA = { 20260101: Object.values(counts)[0] };
  await writeFile(storePath, JSON.stringify(settings));
}

async function checkCallCounts({ service }: Context) {
  const [counts] = findPoints(service, 'jsapi_call_statistic');
  const calls = JSON.parse(String(counts?.actionMap));
  assert(calls.v1_Login > 0, 'sign-ins are counted');
  return `${Object.keys(calls).length} methods`;
}

/** The JSON text of a field: a number that is sent as text stands in quotes. */
const TEXT_PATTERN = /^"/;
const DIGITS_PATTERN = /^"-?\d+(\.\d+)?"$/;
const NUMBER_PATTERN = /^-?\d+(\.\d+)?$/;

const createPatterns = (names: string, pattern: RegExp) =>
  Object.fromEntries(names.split(' ').map(name => [name, pattern]));
const PERFORMANCE = {
  ...createPatterns('uid an av vc i sp sv n syscpu sysgpu', TEXT_PATTERN),
  ...createPatterns('crt cd ld t', DIGITS_PATTERN),
  syscpunum: NUMBER_PATTERN,
};
const MILESTONE = {
  ...createPatterns('an uid av sysmodel sysname', TEXT_PATTERN),
  ...createPatterns('lessonid courseid vc timecr', DIGITS_PATTERN),
};
/** The reports that are checked. Each is found by its log type and a field that no other report of this type has. */
const REPORTS: [logType: string, uniqueField: string, patterns: Record<string, RegExp>][] = [
  ['tuvo_pf', 'hi', { ...PERFORMANCE, hi: NUMBER_PATTERN }],
  ['tuvo_pctopic', 'checknetworkresult', { ...MILESTONE, checknetworkresult: /^"1"$/ }],
  ['tuvo_pctopic', 'launchtime', { ...MILESTONE, launchtime: DIGITS_PATTERN }],
  // "-1" means that the home page failed to load, or that the student left it while it loaded.
  ['tuvo_pctopic', 'beforeclassresult', { ...MILESTONE, beforeclassresult: /^"-?1"$/ }],
  [
    'tuvo_detect',
    'traceRoutes',
    {
      ...createPatterns(
        'traceRoutes phoneModel phoneResolution systemVersion networkType networkOperator',
        TEXT_PATTERN,
      ),
      ...createPatterns(
        'cpu memorySystemTotal memorySystemAvailable memoryAppUsed appVersion',
        NUMBER_PATTERN,
      ),
      ...createPatterns('pingCdnPktLoss pingCdnAvgTime pingHostPktLoss pingHostAvgTime', NUMBER_PATTERN),
      ...{ t: DIGITS_PATTERN, uid: /\d{2}/ },
    },
  ],
  [
    'monitor_offline',
    'extData',
    { name: /Point_/, extData: /appVersionCode/, uid: DIGITS_PATTERN, date: NUMBER_PATTERN },
  ],
];

async function checkReports({ service }: Context) {
  for (const [logType, uniqueField, patterns] of REPORTS) {
    const reports = service.requests
      .filter(({ query }) => query.logType === logType)
      .map(({ body }) => JSON.parse(body) as Fields)
      .filter(report => uniqueField in report);
    assert(reports.length > 0, `there is a ${logType} with ${uniqueField}`);
    for (const report of reports) {
      assert.deepEqual(Object.keys(report).sort(), Object.keys(patterns).sort());
      for (const [name, pattern] of Object.entries(patterns))
        assert.match(JSON.stringify(report[name]), pattern, name);
    }
  }
}

/** The fields of all points of this name, without the name in front of each. */
function findPoints(service: Service, name: string): Fields[] {
  return service.requests
    .filter(({ path }) => path === '/apm/points')
    .flatMap(({ body }) => JSON.parse(body).points.map(({ data }: { data: Fields }) => data))
    .filter(({ point }) => point === name)
    .map(({ point, ...data }) =>
      Object.fromEntries(Object.entries(data).map(([field, value]) => [field.slice(name.length + 1), value])),
    );
}

/** The texts of all files in and below a folder. */
async function readTexts(folder: string): Promise<Record<string, string>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const paths = entries.filter(entry => entry.isFile()).map(entry => join(entry.parentPath, entry.name));
  return Object.fromEntries(
    await Promise.all(
      paths.map(async path => [
        path.slice(folder.length + 1).replaceAll('\\', '/'),
        await readFile(path, 'utf8'),
      ]),
    ),
  );
}

async function unzip(path: string): Promise<Record<string, string>> {
  // If the system has the command `unzip`, it must accept the archive, too.
  const { status, error } = spawnSync('unzip', ['-tq', path]);
  assert(error || status === 0, 'unzip takes the archive');
  const textsByPath: Record<string, string> = {};
  const archive = await openPromise(path, { lazyEntries: true, autoClose: false });
  for await (const entry of archive.eachEntry())
    if (!entry.fileName.endsWith('/'))
      textsByPath[entry.fileName] = await text(await archive.openReadStreamPromise(entry));
  archive.close();
  return textsByPath;
}
