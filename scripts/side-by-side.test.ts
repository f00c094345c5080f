import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import type { Command } from './side-by-side';

/** `npm test` needs Linux, and Windows has no process groups. */
const testOnLinux = test.skipIf(process.platform === 'win32');

const folder = mkdtempSync(join(tmpdir(), 'velmora-side-by-side-'));
afterAll(() => rmSync(folder, { recursive: true }));

function runAll(commands: Command[]) {
  const program = `import { runSideBySide } from ${JSON.stringify(import.meta.resolve('./side-by-side.ts'))};
    process.exit((await runSideBySide(${JSON.stringify(commands)}, 2)) ? 0 : 1);`;
  const args = ['--import', import.meta.resolve('tsx'), '--input-type=module', '--eval', program];
  return spawnSync(process.execPath, args, { cwd: folder, encoding: 'utf8' });
}

const createPrintingArgs = (text: string, delay: number, code = 0) => [
  '--eval',
  `setTimeout(() => { console.log('${text}'); process.exitCode = ${code}; }, ${delay})`,
];

testOnLinux('outputs are whole and in order, whichever command ends first', () => {
  const { status, stdout } = runAll([
    { name: 'slow', nodeArgs: createPrintingArgs('a', 1000) },
    { name: 'quick', nodeArgs: createPrintingArgs('b', 0) },
    { name: 'last', nodeArgs: createPrintingArgs('c', 0) },
  ]);
  expect(stdout).toBe('\nslow\na\n\nquick\nb\n\nlast\nc\n');
  expect(status).toBe(0);
});

testOnLinux('the first failure ends the other commands, and is printed last', async () => {
  const { status, stdout } = runAll([
    { name: 'endless', nodeArgs: ['--eval', 'console.log(process.pid); setInterval(() => {}, 1000)'] },
    { name: 'bad', nodeArgs: createPrintingArgs('the reason', 1500, 1), retries: 1 },
    { name: 'next', nodeArgs: createPrintingArgs('never', 0) },
  ]);
  expect(stdout).toMatch(/\n\nbad\nthe reason\nthe reason\n\nFailed: bad\. .*\n$/);
  expect(status).toBe(1);
  const pid = Number(/\d+/.exec(readFileSync(join(folder, 'out/test/endless.log'), 'utf8')));
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'));
});
