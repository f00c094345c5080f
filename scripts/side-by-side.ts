/**
 * Runs commands at the same time, and prints their outputs one after the other: that of the first while it runs, the
 * others when it is their turn. The first failure ends them all, and its output comes last.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { closeSync, mkdirSync, openSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

export interface Command {
  name: string;
  nodeArgs: string[];
  /** How often it may fail and run again. */
  retries?: number;
}

/** Each command has a file for its output here. */
const LOG_FOLDER = 'out/test';
const PRINT_INTERVAL_MS = 300;

/** Runs up to `concurrency` commands at the same time. Resolves to whether all have succeeded. */
export async function runSideBySide(commands: readonly Command[], concurrency: number): Promise<boolean> {
  rmSync(LOG_FOLDER, { recursive: true, force: true });
  mkdirSync(LOG_FOLDER, { recursive: true });
  const runs = commands.map(command => new Run(command));
  const endAll = () => {
    for (const run of runs) run.end();
  };
  process.once('exit', endAll);
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.once(signal, () => process.exit(1));

  let failedRun: Run | undefined;
  const waitingRuns = [...runs];
  const runWaitingCommands = async (): Promise<void> => {
    const run = waitingRuns.shift();
    if (!run || failedRun) return;
    if (!(await run.runWithRetries())) failedRun ??= run;
    return runWaitingCommands();
  };
  for (let count = 0; count < concurrency; count++) void runWaitingCommands();

  for (const run of runs) {
    while (!run.hasEnded && !failedRun) {
      run.printNewOutput();
      await delay(PRINT_INTERVAL_MS);
    }
    if (failedRun) break;
    run.printNewOutput();
  }
  endAll();
  if (!failedRun) return true;
  failedRun.printNewOutput();
  // A command that was killed by the system has printed no reason.
  console.log(`\nFailed: ${failedRun.command.name}. All outputs are in ${LOG_FOLDER}/.`);
  return false;
}

class Run {
  hasEnded = false;
  private readonly logPath: string;
  private child: ChildProcess | undefined;
  private printedLength = 0;

  constructor(readonly command: Command) {
    this.logPath = join(LOG_FOLDER, `${command.name}.log`);
    writeFileSync(this.logPath, `\n${command.name}\n`);
  }

  async runWithRetries(): Promise<boolean> {
    const { nodeArgs, retries = 0 } = this.command;
    let hasSucceeded = await this.runOnce(nodeArgs);
    for (let count = 0; count < retries && !hasSucceeded && !this.hasEnded; count++)
      hasSucceeded = await this.runOnce(nodeArgs);
    this.hasEnded = true;
    return hasSucceeded;
  }

  private runOnce(nodeArgs: string[]): Promise<boolean> {
    const logDescriptor = openSync(this.logPath, 'a');
    // In a process group of its own, so that `end` also reaches the programs that it has started.
    const child = spawn(process.execPath, nodeArgs, {
      stdio: ['ignore', logDescriptor, logDescriptor],
      detached: true,
    });
    closeSync(logDescriptor);
    this.child = child;
    return new Promise(resolve => child.once('exit', code => resolve(code === 0)));
  }

  /** Prints what is new in its output. */
  printNewOutput(): void {
    const output = readFileSync(this.logPath);
    process.stdout.write(output.subarray(this.printedLength));
    this.printedLength = output.length;
  }

  end(): void {
    if (this.child && !this.hasEnded) process.kill(-this.child.pid!);
    this.hasEnded = true;
  }
}
