import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';
import { netRequest } from '../../base/http/net-request';
import { inBackground } from '../../base/log/background';
import { appState, STATE } from '../../base/store/state-hub';
import { APP_USER_DATA_PATH } from '../../config';
import { application } from '../../shell';
import { rm } from '../../shell/tools/held-files';
import type { Page, ProcessGoneDetails } from '../../shell/types';
import { CrashType } from '../../vocabulary';
import { asRecord } from '../senders/values';
import { filesBelow, removeOldFiles } from '../uploads/log-folders';
import { type CrashParameters, crashParameters } from './crash-parameters';

/** The monitor's answers to a start; anything else is a failure. */
export const CRASH_START_SUCCESS = 0;
export const CRASH_EXITS = 2;

const TIME_LIMIT_MS = 30_000;
/** A run of the client sends no more minidumps, and keeps no more on the disk: a browser may crash again and again. */
const MAX_MINIDUMPS = 5;

/**
 * Writes a dump for each crash and sends it to the service. When the main process crashes, Node writes a report, which
 * the next start finds. Crashes of pages and of the engine's helpers are announced by the shell, so that no page needs
 * a monitor of its own. Each dump is sent with the newest minidump, the engine's own file about a crashed process.
 */
export class CrashMonitor {
  private parameters: CrashParameters | undefined;
  private unsubscribers: (() => void)[] = [];
  private lastUpload = Promise.resolve();
  private minidumpsLeft = MAX_MINIDUMPS;

  /**
   * `reportFolder` is for Node's reports. They may contain all environment variables, so they are kept where neither log
   * uploads nor courseware can read them.
   */
  constructor(private readonly reportFolder = join(APP_USER_DATA_PATH, 'crashes')) {}

  async initCrash(parameters: CrashParameters): Promise<number> {
    if (this.parameters) return CRASH_EXITS;
    this.parameters = parameters;
    try {
      for (const folder of [parameters.rootPath, this.reportFolder]) await mkdir(folder, { recursive: true });
    } catch (error) {
      this.parameters = undefined;
      throw error;
    }
    if (process.report) {
      // Node 20 doesn't know `excludeEnv`. There the next start removes the environment from the report.
      const settings = { reportOnFatalError: true, excludeEnv: true, excludeNetwork: true };
      Object.assign(process.report, { directory: this.reportFolder, ...settings });
    }
    this.unsubscribers = [
      application.on('page-process-gone', (page, details) =>
        this.recordCrash(parameters, details, crashTypeOf(page)),
      ),
      application.on('child-process-gone', details => this.recordCrash(parameters, details)),
    ];
    inBackground('crash dumps', this.collectReports(parameters));
    return CRASH_START_SUCCESS;
  }

  uninitCrash(): void {
    for (const unsubscribe of this.unsubscribers) unsubscribe();
    if (process.report) process.report.reportOnFatalError = false;
  }

  private recordCrash(parameters: CrashParameters, details: ProcessGoneDetails, type = 'renderer'): void {
    if (details.reason === 'clean-exit') return;
    const dump = { parameters: crashParameters(type), dump: { time: Date.now(), ...details } };
    inBackground(
      'crash dump',
      saveDump(parameters.rootPath, dump).then(() => this.sendDumps(parameters)),
    );
  }

  private async collectReports(parameters: CrashParameters): Promise<void> {
    for (const name of await readdir(this.reportFolder)) {
      const path = join(this.reportFolder, name);
      const { environmentVariables: _removed, ...dump } = asRecord(await readJson(path));
      // The computer's name, which often is that of its owner.
      delete asRecord(dump.header).host;
      await saveDump(parameters.rootPath, { parameters, dump });
      await rm(path, { force: true });
    }
    await this.sendDumps(parameters);
    // Those of the last run have been sent with its dumps.
    await removeOldFiles(await findMinidumps(), performance.timeOrigin);
  }

  /** One after the other, so that none is sent twice. */
  private sendDumps(parameters: CrashParameters): Promise<void> {
    this.lastUpload = this.lastUpload.catch(() => {}).then(() => this.sendAll(parameters));
    return this.lastUpload;
  }

  /** A dump stays until the service has taken it. */
  private async sendAll({ isUpLoad, uploadCrash, rootPath, url, host }: CrashParameters): Promise<void> {
    for (const path of (await findMinidumps()).slice(MAX_MINIDUMPS)) await rm(path, { force: true });
    if (!isUpLoad || !uploadCrash) return;
    for (const name of (await readdir(rootPath)).filter(file => file.endsWith('.json'))) {
      const path = join(rootPath, name);
      const dump = asRecord(await readJson(path));
      // Only the service gets the minidump, and only over https: it contains pieces of the process's memory.
      const canAddMinidump = this.minidumpsLeft > 0 && url.startsWith('https:');
      const [minidumpPath] = canAddMinidump ? await findMinidumps() : [];
      // The service may refuse so long a request, but take the dump alone.
      const isSent =
        (minidumpPath && (await sendWithMinidump(minidumpPath, url, dump))) || (await sendDump(url, dump));
      if (!isSent) return;
      await sendDump(host, dump);
      await rm(path, { force: true });
      if (!minidumpPath) continue;
      this.minidumpsLeft -= 1;
      await rm(minidumpPath, { force: true });
    }
  }
}

export const crashMonitor = new CrashMonitor();

function crashTypeOf(page: Page): CrashType {
  if (page.kind === 'view') return CrashType.BV;
  return page.id === appState.getState(STATE.HOME.BEFORE_CLASS_BW_ID) ? CrashType.BeforeClass : CrashType.V2;
}

const saveDump = (folder: string, dump: { parameters: CrashParameters; dump: Record<string, unknown> }) =>
  writeFile(join(folder, `${randomUUID()}.json`), JSON.stringify(dump));

/** A process that dies may leave half a report. */
const readJson = (path: string): Promise<unknown> =>
  readFile(path, 'utf8')
    .then(JSON.parse)
    .catch(() => ({}));

/** The paths of the engine's minidumps, newest first. */
async function findMinidumps(): Promise<string[]> {
  const files = await filesBelow(application.crashFolder);
  const dumps = files.filter(({ path }) => path.endsWith('.dmp'));
  return dumps.sort((a, b) => b.changedAt - a.changedAt).map(({ path }) => path);
}

/** Refusals that are not about the dump itself: Request Timeout and Too Many Requests. */
const TRY_LATER_STATUSES = [408, 429];

async function sendDump(url: string, dump: object): Promise<boolean> {
  try {
    const { status } = await post(url, dump);
    // A dump that the service refuses (4xx) counts as sent: it would be refused again, and hold back all later dumps.
    return status < 500 && !TRY_LATER_STATUSES.includes(status);
  } catch {
    return false;
  }
}

/** Sends the dump with a minidump, gzipped and in base64. Returns whether the service has taken them. */
async function sendWithMinidump(path: string, url: string, dump: object): Promise<boolean> {
  try {
    const minidump = (await promisify(gzip)(overwriteEnvironment(await readFile(path)))).toString('base64');
    return (await post(url, { ...dump, minidump })).ok;
  } catch {
    return false;
  }
}

/**
 * A crashed process leaves its environment variables in the minidump. It had them from the client, and some may hold
 * passwords of the family, so they are overwritten.
 */
function overwriteEnvironment(minidump: Buffer): Buffer {
  for (const [name, value] of Object.entries(process.env)) {
    for (const encoding of ['utf8', 'utf16le'] as const) {
      const variable = Buffer.from(`${name}=${value}\0`, encoding);
      for (let offset = minidump.indexOf(variable); offset >= 0; offset = minidump.indexOf(variable, offset))
        minidump.fill(0, offset, offset + variable.length);
    }
  }
  return minidump;
}

function post(url: string, dump: object) {
  const headers = { 'Content-Type': 'application/json' };
  return netRequest(url, { method: 'POST', headers, body: JSON.stringify(dump), timeout: TIME_LIMIT_MS });
}
