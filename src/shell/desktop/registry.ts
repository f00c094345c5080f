import { mkdir, readFile, rename, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import { parseJson } from '../../vocabulary/parse-json';
import { ShellError } from '../tools/errors';
import type { Registry } from '../types';
import { findSystemProgram, runProgram } from './programs';
import { readRegistryKey } from './registry-export';

type Values = Parameters<Registry['write']>[1];

export class WindowsRegistry implements Registry {
  async read(key: string, name: string): Promise<string> {
    return (await readRegistryKey(key)).get(name.toLowerCase()) ?? '';
  }

  async write(key: string, values: Values): Promise<void> {
    for (const [name, { value, type }] of Object.entries(values)) {
      const args = ['add', key, '/v', name, '/t', type, '/d', String(value), '/f'];
      const { code, error } = await runProgram({ program: findSystemProgram('reg'), args });
      if (code !== 0) throw new ShellError('refused', `${key}\\${name}: ${error.trim()}`);
    }
  }
}

/**
 * A file that replaces the registry on other systems. Letter case doesn't matter in keys and names, as in the
 * registry.
 */
export class FileRegistry implements Registry {
  private lastWrite: Promise<void> = Promise.resolve();

  constructor(private readonly getPath: () => string) {}

  async read(key: string, name: string): Promise<string> {
    await this.lastWrite.catch(() => {});
    return (await this.load())[entryName(key, name)] ?? '';
  }

  /** Changes are written one after the other, so that none is lost. */
  write(key: string, values: Values): Promise<void> {
    this.lastWrite = this.lastWrite.catch(() => {}).then(() => this.store(key, values));
    return this.lastWrite;
  }

  private async store(key: string, values: Values): Promise<void> {
    const entries = await this.load();
    for (const [name, { value }] of Object.entries(values)) entries[entryName(key, name)] = String(value);
    const path = this.getPath();
    await mkdir(dirname(path), { recursive: true });
    await writeFile(`${path}.new`, JSON.stringify(entries, null, 2));
    await rename(`${path}.new`, path);
  }

  private async load(): Promise<Record<string, string>> {
    return parseJson(await readFile(this.getPath(), 'utf8').catch(() => ''), {});
  }
}

const entryName = (key: string, name: string): string => `${key}\\${name}`.toLowerCase();
