/**
 * The installed client's program is Node with this script in it. The client itself comes from the resource archive, which
 * updates replace: its files are unpacked once, in the user's data folder.
 */
import { createRequire } from 'node:module';
import { dirname, isAbsolute, join } from 'node:path';
import {
  beginComparison,
  beginTrial,
  endTrial,
  hasFailedTrial,
  needsComparison,
} from '../src/base/files/program-trial';
import { findFallbackProgram, removeDamagedFiles, unpackArchive } from '../src/base/files/resource-archive';
import { findFolder } from '../src/shell/application/system-folders';
import { showErrorBoxSync } from '../src/shell/desktop/dialogs';
import { readTextSync } from '../src/shell/tools/held-files';
import { finishHotUpdate } from '../src/update/hot/finish-hot-update';
import { resourcePaths } from '../src/update/hot/resources';
import { REASONS_BY_CODE, type Reason, SENTENCES } from './failure-sentences';

/** Name of the data folder. It is put in when the client is packaged, because the configuration may be damaged. */
declare const APP_NAME: string;

const HELPER_ARGUMENT = '--resourcesPath=';

/** Where clients are unpacked. Not the roaming folder, which travels with the user. */
const programsFolder = join(process.env.LOCALAPPDATA || findFolder('appData'), APP_NAME, 'program');

// In a program with a script inside, the second value is the program's path again, not that of a script.
const [programPath, , ...args] = process.argv;

if (args[0]?.startsWith(HELPER_ARGUMENT)) void finishHotUpdate(args[0].slice(HELPER_ARGUMENT.length));
else start(process.send ? args.shift()! : 'main.js');

/** Runs a script, given by its full path or as a file of the archive. */
function start(script: string): void {
  if (isAbsolute(script)) runScript(script);
  else startClient(script);
}

/** Starts the installed version, or the one before if the trial of the installed one calls for that. */
function startClient(script: string): void {
  const folder = prepareClient();
  const hasFailed = hasFailedTrial(folder);
  const previousVersion =
    hasFailed || needsComparison(folder) ? findFallbackProgram(programsFolder, folder) : undefined;
  if (previousVersion && !hasFailedTrial(previousVersion)) {
    if (!hasFailed) beginComparison(folder);
    const reason = hasFailed
      ? 'it has failed too often'
      : 'it has not reached its home page; this start shows whether the version before does';
    try {
      return void goBack(previousVersion, script, reason);
    } catch (error) {
      // A new version with faults is better than none.
      console.error('the version before does not load:', error);
      prepareClient();
    }
  }
  startVersion(folder, script);
}

function startVersion(folder: string, script: string): void {
  beginTrial(folder);
  try {
    runScript(join(folder, script));
  } catch (error) {
    console.error('the client does not load:', error);
    // A file may have been damaged on the disk since it was unpacked: the next start unpacks it again.
    const isDamaged = removeDamagedFiles(folder);
    const systemFault = findSystemFault(error);
    endTrial(isDamaged || systemFault ? 'excused' : 'failed');
    const previousVersion =
      findFallbackProgram(programsFolder, folder) ??
      exitWithError(systemFault ?? (isDamaged ? 'broken' : 'damaged'));
    try {
      goBack(previousVersion, script, `it does not load: ${error}`);
    } catch (fallbackError) {
      console.error('nor does the version before:', fallbackError);
      exitWithError(findSystemFault(fallbackError) ?? 'damaged');
    }
  }
}

/**
 * Runs the version before, which can still download a better one. Its log gets the reason. The variable's name has to stay,
 * because hot updates replace the client, but not this program.
 */
function goBack(folder: string, script: string, reason: string): void {
  process.env.VELMORA_WAY_BACK = reason;
  runScript(join(useShippedConfig(folder), script));
}

function runScript(path: string): void {
  process.argv = [programPath!, path, ...args];
  createRequire(path)(path);
}

/** Returns the client's folder, and tells the client where it is and how it is configured. */
function prepareClient(): string {
  const { archive, config } = resourcePaths(join(dirname(process.execPath), 'resources'));
  let folder: string | undefined;
  delete process.env.VELMORA_WAY_BACK;
  try {
    folder = unpackArchive(archive, programsFolder);
    process.env.VELMORA_RUNTIME_CONFIG ||= config;
    JSON.parse(readTextSync(process.env.VELMORA_RUNTIME_CONFIG));
    process.env.VELMORA_APP_ROOT = folder;
    return folder;
  } catch (error) {
    console.error('the archive or the configuration can not be used:', error);
    return useShippedConfig(
      folder ?? findFallbackProgram(programsFolder) ?? exitWithError(findSystemFault(error) ?? 'damaged'),
    );
  }
}

/** Makes the client use the configuration that came with its files, which has their version number. */
function useShippedConfig(folder: string): string {
  delete process.env.VELMORA_RUNTIME_CONFIG;
  process.env.VELMORA_APP_ROOT = folder;
  return folder;
}

/** The reason, if the system would stop any version in the same way, for example because the disk is full. */
function findSystemFault(error: unknown): Reason | undefined {
  return REASONS_BY_CODE[(error as NodeJS.ErrnoException).code ?? ''];
}

/** Tells the student why nothing starts, and ends the program. */
function exitWithError(reason: Reason): never {
  showErrorBoxSync('提示', SENTENCES[reason]);
  process.exit(1);
}
