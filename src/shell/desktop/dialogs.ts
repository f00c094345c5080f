import { spawnSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { posix } from 'node:path';
import { hasDisplay } from '../engine/display';
import type { OpenDialogOptions } from '../types';
import { createAppleScriptCall, createWindowsApiCall, isInstalled, type ProgramCall } from './programs';
import { messageBox, tryOrWarn } from './windows/native';

/** The call that shows an error in a box; null where the system has no program for it. */
export function createErrorBoxCall(title: string, text: string): ProgramCall | null {
  if (!hasDisplay()) return null;
  if (process.platform === 'win32') return createWindowsApiCall('errorBox', title, text);
  if (process.platform === 'darwin') {
    return createAppleScriptCall(
      'display alert (item 1 of argv) message (item 2 of argv) as critical',
      title,
      text,
    );
  }
  if (isInstalled('zenity')) {
    return { program: 'zenity', args: ['--error', '--no-markup', `--title=${title}`, `--text=${text}`] };
  }
  if (isInstalled('kdialog')) return { program: 'kdialog', args: ['--title', title, '--error', text] };
  // `xmessage` can't show Chinese letters.
  return null;
}

/** Shows an error while the client ends: returns when the box has been closed. */
export function showErrorBoxSync(title: string, text: string): void {
  if (process.platform === 'win32') {
    const [ERROR, IN_FRONT, ABOVE_ALL] = [0x10, 0x10000, 0x40000];
    if (hasDisplay()) tryOrWarn(() => messageBox(null, text, title, ERROR | IN_FRONT | ABOVE_ALL));
    return;
  }
  const call = createErrorBoxCall(title, text);
  if (call) spawnSync(call.program, call.args, { env: { ...process.env, ...call.env }, windowsHide: true });
}

/** The call that lets the user choose files; its output has one path per line. */
export function createOpenDialogCall(options: OpenDialogOptions): ProgramCall | null {
  if (process.platform === 'win32') return createWindowsApiCall('openDialog', JSON.stringify(options));
  if (process.platform === 'darwin') return createMacOpenDialogCall(options);
  if (!hasDisplay()) return null;
  if (isInstalled('zenity')) return { program: 'zenity', args: zenityArguments(options) };
  return isInstalled('kdialog') ? { program: 'kdialog', args: kdialogArguments(options) } : null;
}

const hasProperty = (options: OpenDialogOptions, property: 'openDirectory' | 'multiSelections'): boolean =>
  options.properties?.includes(property) ?? false;

export const toPatterns = (extensions: string[]): string[] => extensions.map(extension => `*.${extension}`);

export function zenityArguments(options: OpenDialogOptions): string[] {
  const filters = (options.filters ?? []).map(
    ({ name, extensions }) => `--file-filter=${name} | ${toPatterns(extensions).join(' ')}`,
  );
  return [
    '--file-selection',
    '--separator=\n',
    ...(options.title ? [`--title=${options.title}`] : []),
    // With a final separator the dialog opens this folder, instead of selecting it in the folder above.
    ...(options.defaultPath ? [`--filename=${posix.join(options.defaultPath, '/')}`] : []),
    ...(hasProperty(options, 'openDirectory') ? ['--directory'] : filters),
    ...(hasProperty(options, 'multiSelections') ? ['--multiple'] : []),
  ];
}

function kdialogArguments(options: OpenDialogOptions): string[] {
  const startFolder = options.defaultPath ?? '.';
  const titleArgs = options.title ? ['--title', options.title] : [];
  if (hasProperty(options, 'openDirectory')) return [...titleArgs, '--getexistingdirectory', startFolder];
  const filter = (options.filters ?? [])
    .map(f => `${f.name} (${toPatterns(f.extensions).join(' ')})`)
    .join('\n');
  const multipleArgs = hasProperty(options, 'multiSelections') ? ['--multiple', '--separate-output'] : [];
  return [...titleArgs, ...multipleArgs, '--getopenfilename', startFolder, ...(filter ? [filter] : [])];
}

function createMacOpenDialogCall(options: OpenDialogOptions): ProgramCall {
  const kind = hasProperty(options, 'openDirectory') ? 'folder' : 'file';
  const multiplePhrase = hasProperty(options, 'multiSelections') ? ' with multiple selections allowed' : '';
  const { title = '', defaultPath: startFolder = '' } = options;
  const locationPhrase = existsSync(startFolder) ? ' default location (POSIX file (item 2 of argv))' : '';
  const extensions = (options.filters ?? []).flatMap(filter => filter.extensions);
  const hasTypes = kind === 'file' && extensions.length > 0 && !extensions.includes('*');
  const script = `
    set chosen to choose ${kind} with prompt (item 1 of argv)${locationPhrase}${hasTypes ? ' of type (items 3 thru -1 of argv)' : ''}${multiplePhrase}
    if class of chosen is not list then set chosen to {chosen}
    set answer to ""
    repeat with one in chosen
      set answer to answer & POSIX path of one & linefeed
    end repeat
    return answer`;
  return createAppleScriptCall(script, title, startFolder, ...(hasTypes ? extensions : []));
}
