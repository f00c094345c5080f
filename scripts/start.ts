/**
 * `npm start`: builds and opens the client, with the stand-in service or, if VELMORA_SERVICE is "configured", with the
 * service that `config/appConfig/runtime.json` names. Without a display it runs headless and photographs its windows.
 */
import { spawn } from 'node:child_process';
import { mkdirSync, openSync } from 'node:fs';
import { join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { DrivenClient } from '../driver/client';
import { hasDisplay } from '../src/shell/engine/display';
import { ensureBrowser } from './browser';
import { APP_ROOT, build } from './build';

const PHOTOGRAPH_EVERY_MS = 5000;
const outFolder = fileURLToPath(new URL('../out/start', import.meta.url));
const logPath = join(outFolder, 'client.log');

await ensureBrowser();
const isVisible = hasDisplay();
const env = { ...process.env };
if (env.VELMORA_SERVICE === 'configured') {
  await build({ withDriver: !isVisible });
} else {
  // Imported only now, because the stand-in may be deleted where there is a real service.
  const { buildWithStandIn, startStandIn } = await import('./stand-in');
  await buildWithStandIn({ withDriver: !isVisible });
  const service = await startStandIn(join(outFolder, 'runtime.json'));
  env.VELMORA_RUNTIME_CONFIG = join(outFolder, 'runtime.json');
  console.log(`The stand-in service runs at ${service.origin}
The teacher's page is ${service.origin}/teacher/`);
}

// The client logs hundreds of lines as it starts, which would scroll the addresses away. Errors still appear here.
mkdirSync(outFolder, { recursive: true });
const logDescriptor = openSync(logPath, 'w');
console.log(`The client's log is in ${relative('', logPath)}`);

if (isVisible) {
  const client = spawn(process.execPath, [join(APP_ROOT, 'main.js'), ...process.argv.slice(2)], {
    env,
    stdio: ['inherit', logDescriptor, 'inherit'],
  });
  client.once('exit', code => process.exit(code ?? 0));
} else {
  console.log(`No display was found. Pictures of the client's windows are in ${relative('', outFolder)}/`);
  const client = new DrivenClient({ env, args: process.argv.slice(2), stdio: 'inherit', logDescriptor });
  const timer = setInterval(() => client.photograph(outFolder).catch(() => {}), PHOTOGRAPH_EVERY_MS);
  for (const signal of ['SIGINT', 'SIGTERM'] as const) process.once(signal, () => client.quit());
  const code = await client.whenEnded;
  clearInterval(timer);
  process.exit(code ?? 0);
}
