/**
 * The installed client's program is Node with this script in it. The client itself comes from the resource archive, which
 * updates replace: its files are laid out once, in the user's data folder.
 */
import { createRequire } from 'node:module';
import { dirname, isAbsolute, join } from 'node:path';
import { beginComparison, beginTrial, endTrial, isDoubted, isUnclear } from '../src/base/files/program-trial';
import { lastLaidOut, layOut, removeDamaged } from '../src/base/files/resource-archive';
import { findFolder } from '../src/shell/application/folders';
import { showErrorBoxSync } from '../src/shell/desktop/dialogs';
import { readTextSync } from '../src/shell/tools/held-files';
import { finishHotUpdate } from '../src/update/hot/helper';
import { resourceFiles } from '../src/update/hot/resources';
import { REASONS, type Reason, SENTENCES } from './failure-sentences';

/** Names the data folder. Put here when the client is packaged: the configuration may be damaged. */
declare const APP_NAME: string;

const HELPER_ARGUMENT = '--resourcesPath=';

/** Where clients are laid out. Not the roaming folder, which travels with the user. */
const programs = join(process.env.LOCALAPPDATA || findFolder('appData'), APP_NAME, 'program');

// Such a program finds its own path where others find that of their script.
const [program, , ...args] = process.argv;

if (args[0]?.startsWith(HELPER_ARGUMENT)) void finishHotUpdate(args[0].slice(HELPER_ARGUMENT.length));
else start(process.send ? args.shift()! : 'main.js');

/** Whoever starts a process of the client says what it runs: a file with its whole path, or one of the archive. */
function start(script: string): void {
  if (isAbsolute(script)) run(script);
  else startClient(script);
}

function startClient(script: string): void {
  const folder = prepareClient();
  const before = isDoubted(folder) || isUnclear(folder) ? lastLaidOut(programs, folder) : undefined;
  if (!before || isDoubted(before) || !tryBefore(before, folder, script)) startVersion(folder, script);
}

/** Answers whether the version before runs. Where it doesn't load any more, a new one with faults is better than none. */
function tryBefore(before: string, folder: string, script: string): boolean {
  const isUnfit = isDoubted(folder);
  const reason = isUnfit ? 'it has started in vain too often' : 'it has not got home: does this one?';
  if (!isUnfit) beginComparison(folder);
  try {
    goBack(before, script, reason);
    return true;
  } catch (error) {
    console.error('the version before does not load:', error);
    prepareClient();
    return false;
  }
}

function startVersion(folder: string, script: string): void {
  beginTrial(folder);
  try {
    run(join(folder, script));
  } catch (error) {
    console.error('the client does not load:', error);
    // A file may have been damaged on the disk since it was laid out: the next start lays it out again.
    const isDamaged = removeDamaged(folder);
    const refusal = refusalIn(error);
    endTrial(isDamaged || refusal ? 'excused' : 'failed');
    const before = lastLaidOut(programs, folder) ?? endWith(refusal ?? (isDamaged ? 'broken' : 'damaged'));
    try {
      goBack(before, script, `it does not load: ${error}`);
    } catch (otherError) {
      console.error('nor does the version before:', otherError);
      endWith(refusalIn(otherError) ?? 'damaged');
    }
  }
}

/** A version that doesn't work can't fetch a better one. The one before it can, and its log tells why it runs. */
function goBack(folder: string, script: string, reason: string): void {
  process.env.VELMORA_WAY_BACK = reason;
  run(join(withOwnConfig(folder), script));
}

function run(path: string): void {
  process.argv = [program!, path, ...args];
  createRequire(path)(path);
}

/** Answers the client's folder, and tells the client where it is and how it is configured. */
function prepareClient(): string {
  const { archive, config } = resourceFiles(join(dirname(process.execPath), 'resources'));
  let folder: string | undefined;
  delete process.env.VELMORA_WAY_BACK;
  try {
    folder = layOut(archive, programs);
    process.env.VELMORA_RUNTIME_CONFIG ||= config;
    JSON.parse(readTextSync(process.env.VELMORA_RUNTIME_CONFIG));
    process.env.VELMORA_APP_ROOT = folder;
    return folder;
  } catch (error) {
    console.error('archive and configuration are not both of use:', error);
    return withOwnConfig(folder ?? lastLaidOut(programs) ?? endWith(refusalIn(error) ?? 'damaged'));
  }
}

/** The one that came with the program has its version number. */
function withOwnConfig(folder: string): string {
  delete process.env.VELMORA_RUNTIME_CONFIG;
  process.env.VELMORA_APP_ROOT = folder;
  return folder;
}

/** Why the system lets no version start. */
function refusalIn(error: unknown): Reason | undefined {
  return REASONS[(error as NodeJS.ErrnoException).code ?? ''];
}

/** The student learns why nothing starts. */
function endWith(reason: Reason): never {
  showErrorBoxSync('提示', SENTENCES[reason]);
  process.exit(1);
}
