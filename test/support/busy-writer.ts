/** Writes store, log and archive without a pause until it is killed. Its one argument is the folder to work in. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { compress } from '../../src/base/files/archives';
import { RollingFile } from '../../src/base/log/rolling-file';
import { LocalData } from '../../src/base/store/local-data';

const folder = process.argv[2]!;
const store = new LocalData(join(folder, 'config.json'));
const log = new RollingFile(join(folder, 'run.log'));

async function packWithoutEnd(): Promise<never> {
  for (;;) await compress(join(folder, 'tree'), join(folder, 'tree.zip'));
}

function writeWithoutEnd(): void {
  const counter = Number(store.get('counter') ?? 0) + 1;
  store.set('counter', counter);
  store.set('text', 'x'.repeat(50_000 + (counter % 50_000)));
  log.write(`${counter}\n`);
  setImmediate(writeWithoutEnd);
}

void packWithoutEnd();
writeWithoutEnd();
// The test kills this process after "started". By then there is a store to look at.
while (!existsSync(join(folder, 'config.json'))) await sleep(10);
process.stdout.write('started');
