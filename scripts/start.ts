/**
 * `npm start`: builds and opens the client, against the stand-in service unless `config/appConfig/runtime.json` names
 * a real one (VELMORA_SERVICE=configured). Without a display it runs headless and photographs its windows.
 */
import { spawn } from 'node:child_process';
import { join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { DrivenClient } from '../driver/client';
import { hasDisplay } from '../src/shell/engine/display';
import { ensureBrowser } from './browser';
import { APP_ROOT, build } from './build';
import { startStandIn } from './stand-in';

const PHOTOGRAPH_EVERY_MS = 5000;
const out = fileURLToPath(new URL('../out/start', import.meta.url));

ensureBrowser();
const isSeen = hasDisplay();
await build({ driven: !isSeen });

const env = { ...process.env };
const usesStandIn = env.VELMORA_SERVICE !== 'configured';
const service = usesStandIn ? await startStandIn(join(out, 'runtime.json')) : undefined;
if (service) {
  env.VELMORA_RUNTIME_CONFIG = join(out, 'runtime.json');
  console.log(
    `The stand-in service answers at ${service.origin}; its teacher sits at ${service.origin}/teacher/.`,
  );
}

if (isSeen) {
  const client = spawn(process.execPath, [join(APP_ROOT, 'main.js'), ...process.argv.slice(2)], {
    env,
    stdio: 'inherit',
  });
  client.once('exit', code => process.exit(code ?? 0));
} else {
  console.log(
    `No display here: the client runs headless. Its windows are photographed into ${relative('', out)}/.`,
  );
  const client = new DrivenClient({ env, args: process.argv.slice(2), stdio: 'inherit' });
  const timer = setInterval(() => client.photograph(out).catch(() => {}), PHOTOGRAPH_EVERY_MS);
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => client.quit());
  await client.ended;
  clearInterval(timer);
  process.exit(0);
}
