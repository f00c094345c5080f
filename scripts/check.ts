/** Checks types, formatting, lint and the direction of imports, all in parallel. */
import { spawn } from 'node:child_process';

const CHECKS = {
  types: ['node_modules/vue-tsc/bin/vue-tsc.js', '-p', '.'],
  style: ['node_modules/@biomejs/biome/bin/biome', 'check', '--error-on-warnings', '.'],
  imports: ['--import', 'tsx', 'scripts/check-imports.ts'],
};

/** Prints what each check says and returns whether all passed. */
export async function check(): Promise<boolean> {
  const results = await Promise.all(Object.entries(CHECKS).map(([name, args]) => run(name, args)));
  return results.every(Boolean);
}

function run(name: string, args: string[]): Promise<boolean> {
  const child = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'pipe'] });
  const output: Buffer[] = [];
  child.stdout.on('data', data => output.push(data));
  child.stderr.on('data', data => output.push(data));
  return new Promise(resolve => {
    child.on('close', code => {
      console.log(`${name}: ${code === 0 ? 'good' : `failed\n${Buffer.concat(output)}`}`);
      resolve(code === 0);
    });
  });
}

if (process.argv[1]?.endsWith('check.ts')) process.exitCode = (await check()) ? 0 : 1;
