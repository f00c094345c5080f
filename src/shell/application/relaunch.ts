import { spawn } from 'node:child_process';
import { isRunning, readOwnIdentity } from './process-identity';

/** Names the process that a new start replaces, so that it waits for the end of that one instead of giving way. */
const PREDECESSOR_VARIABLE = 'VELMORA_PREDECESSOR';
const PREDECESSOR_WAIT_LIMIT_MS = 5000;

let nextArguments: string[] | null = null;

/** The client starts again, with these arguments, when this process ends. */
export function scheduleRelaunch(newArguments: string[]): void {
  const isScheduled = nextArguments !== null;
  nextArguments = newArguments;
  if (!isScheduled) process.once('exit', startAgain);
}

function startAgain(): void {
  const env = { ...process.env, [PREDECESSOR_VARIABLE]: JSON.stringify(readOwnIdentity()) };
  spawn(process.execPath, [...process.execArgv, ...(nextArguments ?? [])], {
    env,
    detached: true,
    stdio: 'ignore',
  }).unref();
}

/** Blocks a relaunched client until the one before it has ended. */
export function waitForPredecessor(): void {
  const predecessorJson = process.env[PREDECESSOR_VARIABLE];
  if (!predecessorJson) return;
  delete process.env[PREDECESSOR_VARIABLE];
  const deadline = performance.now() + PREDECESSOR_WAIT_LIMIT_MS;
  const sleepCell = new Int32Array(new SharedArrayBuffer(4));
  while (performance.now() < deadline && isRunning(JSON.parse(predecessorJson)))
    Atomics.wait(sleepCell, 0, 0, 20);
}
