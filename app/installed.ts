/**
 * The installed client's program is Node with this script in it. The client itself comes from the resource archive, which
 * updates replace: its files are laid out once, in the user's data folder.
 */
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { layOut } from '../src/base/files/resource-archive';
import { findFolder } from '../src/shell/application/folders';

const resources = join(dirname(process.execPath), 'resources');
const config = join(resources, 'app.asar.unpacked/config/appConfig/runtime.json');

// Such a program finds its own path where others find that of their script.
const [program, , ...args] = process.argv;
// The client's child processes are this program too, and are told what to run.
const script = process.send ? args.shift()! : join(layOutClient(), 'main.js');
process.argv = [program!, script, ...args];
createRequire(script)(script);

function layOutClient(): string {
  const { appName } = JSON.parse(readFileSync(config, 'utf8'));
  // Not the roaming folder, which travels with the user.
  const data = process.env.LOCALAPPDATA || findFolder('appData');
  const folder = layOut(join(resources, 'app.asar'), join(data, appName, 'program'));
  process.env.VELMORA_APP_ROOT = folder;
  process.env.VELMORA_RUNTIME_CONFIG ||= config;
  return folder;
}
