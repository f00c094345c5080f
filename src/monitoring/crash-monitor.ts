import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { inBackground } from '../base/background';
import { netRequest } from '../base/net-request';
import { application } from '../shell';
import type { Page, ProcessGoneDetails } from '../shell/types';
import {
  CRASH_EXITS,
  CRASH_START_SUCCESS,
  type CrashMonitor,
  type CrashParameters,
} from './crash-parameters';
import { asRecord } from './values';

const TIME_LIMIT = 30_000;

/**
 * Writes a dump for each crash and sends it to the service, at the next start when the main process itself has died.
 * Node writes the main process's dump; of its pages and helpers the shell tells.
 */
export class MainCrashMonitor implements CrashMonitor {
  private parameters: CrashParameters | undefined;
  /** Pages that have given parameters of their own. */
  private readonly pages = new Map<number, CrashParameters>();
  private stopListening: (() => void)[] = [];

  async initCrash(
    _appId: string | undefined,
    _name: string | undefined,
    parameters: CrashParameters,
  ): Promise<number> {
    if (this.parameters) return CRASH_EXITS;
    this.parameters = parameters;
    await mkdir(parameters.rootPath, { recursive: true });
    if (process.report) {
      process.report.directory = parameters.rootPath;
      process.report.reportOnFatalError = true;
    }
    this.stopListening = [
      application.on('page-process-gone', (page, details) => this.note(details, page)),
      application.on('child-process-gone', details => this.note(details)),
    ];
    inBackground('crash dumps', this.sendDumps(parameters));
    return CRASH_START_SUCCESS;
  }

  uninitCrash(): void {
    for (const stop of this.stopListening) stop();
    if (process.report) process.report.reportOnFatalError = false;
  }

  /** For the reporter that runs in a page. */
  watchPage(page: number, parameters: CrashParameters): number {
    if (this.pages.has(page)) return CRASH_EXITS;
    this.pages.set(page, parameters);
    return CRASH_START_SUCCESS;
  }

  unwatchPage(page: number): void {
    this.pages.delete(page);
  }

  private note(details: ProcessGoneDetails, page?: Page): void {
    if (!this.parameters || details.reason === 'clean-exit') return;
    const parameters = (page && this.pages.get(page.id)) ?? { ...this.parameters, crash_type: 'renderer' };
    inBackground('crash dump', this.writeDump(this.parameters, { ...details, parameters }));
  }

  private async writeDump(own: CrashParameters, dump: Record<string, unknown>): Promise<void> {
    const time = Date.now();
    await writeFile(join(own.rootPath, `process-gone-${time}.json`), JSON.stringify({ time, ...dump }));
    await this.sendDumps(own);
  }

  /** A dump stays until the service has taken it. */
  private async sendDumps(own: CrashParameters): Promise<void> {
    if (!own.isUpLoad || !own.uploadCrash) return;
    for (const name of (await readdir(own.rootPath)).filter(file => file.endsWith('.json'))) {
      const path = join(own.rootPath, name);
      const { parameters = own, ...dump } = withoutSecrets(JSON.parse(await readFile(path, 'utf8')));
      const hasArrived = await send(own.url, { parameters, dump });
      await send(own.host, { parameters, dump });
      if (hasArrived) await rm(path, { force: true });
    }
  }
}

export const crashMonitor = new MainCrashMonitor();

/** Node's reports hold the whole environment of the process. */
function withoutSecrets(dump: unknown): Record<string, unknown> {
  const { environmentVariables: _removed, ...rest } = asRecord(dump);
  return rest;
}

async function send(url: string, content: unknown): Promise<boolean> {
  try {
    const answer = await netRequest(url, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(content),
      timeout: TIME_LIMIT,
    });
    return answer.ok;
  } catch {
    return false;
  }
}
