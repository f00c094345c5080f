import { execFileSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { readFileSync, rmSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { findSystemProgram, runProgram } from './programs';

/** The values of one key of the Windows registry; names in lower case, "" for the key's own value. */
export type RegistryValues = ReadonlyMap<string, string>;

/**
 * Keys are read from an exported file, which is UTF-16 on every Windows. What `reg query` prints has gone through the
 * system's code page, which turns some Chinese names into others and on an English Windows into question marks.
 */
export async function readRegistryKey(key: string): Promise<RegistryValues> {
  const { path, ...call } = createExportCall(key);
  try {
    const { code } = await runProgram(call);
    return code === 0 ? parseExport(await readFile(path, 'utf16le')) : new Map();
  } finally {
    await rm(path, { force: true });
  }
}

export function readRegistryKeySync(key: string): RegistryValues {
  const { path, program, args } = createExportCall(key);
  try {
    execFileSync(program, args, { stdio: 'ignore', windowsHide: true });
    return parseExport(readFileSync(path, 'utf16le'));
  } catch {
    // There is no such key.
    return new Map();
  } finally {
    rmSync(path, { force: true });
  }
}

function createExportCall(key: string) {
  const path = join(tmpdir(), `velmora-${randomUUID()}.reg`);
  return { path, program: findSystemProgram('reg'), args: ['export', key, path, '/y'] };
}

const VALUE_LINE =
  /^(?:@|"((?:[^"\\]|\\.)*)")=(?:"((?:[^"\\]|\\.)*)"|dword:(\w+)|hex(?:\((\w+)\))?:((?:[^\\\n]|\\\n)*))$/gm;

/** The key's own values, without those of the keys below it. */
export function parseExport(text: string): RegistryValues {
  const [, ownLines = ''] = text.replaceAll('\r\n', '\n').split(/^\[.*\]$/m);
  const values = new Map<string, string>();
  for (const [, name = '', quotedText, hexNumber, type, hexBytes = ''] of ownLines.matchAll(VALUE_LINE)) {
    const value = hexNumber
      ? String(Number.parseInt(hexNumber, 16))
      : quotedText
        ? removeEscapes(quotedText)
        : decodeHexValue(type, hexBytes);
    values.set(removeEscapes(name).toLowerCase(), value);
  }
  return values;
}

const removeEscapes = (text: string): string => text.replace(/\\(.)/gs, '$1');

/**
 * Reads a list of bytes like "25,00,55,00,\", which may go on over several lines. Type 2 is a text with variables
 * (REG_EXPAND_SZ), type b a number of 64 bits (REG_QWORD).
 */
function decodeHexValue(type: string | undefined, hexBytes: string): string {
  const bytes = Buffer.from(hexBytes.replace(/[^\da-f]/gi, ''), 'hex');
  if (type === 'b') return String(bytes.readBigUInt64LE());
  return bytes.toString('utf16le').replace(/\0+$/, '');
}
