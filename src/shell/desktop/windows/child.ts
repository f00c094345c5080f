/**
 * A process for functions of Windows that wait for the student, or run code of other programs. The calls of
 * `createWindowsApiCall` start it.
 */
import { spawn } from 'node:child_process';
import { resolve } from 'node:path';
import type { OpenDialogOptions } from '../../types';
import { showErrorBoxSync, toPatterns } from '../dialogs';
import { findSystemProgram, type ProgramResult, type WindowsApiTask } from '../programs';
import {
  createWindow,
  getModuleHandle,
  loadIcon,
  makeDpiAware,
  notifyIcon,
  type Pointer,
  shellExecute,
  tryOrWarn,
} from './native';
import {
  type ComObject,
  IFileOpenDialog,
  IPolicyConfig,
  IShellItem,
  IShellItemArray,
  initializeCom,
} from './objects';

const TASKS: Record<WindowsApiTask, (...args: string[]) => unknown> = {
  errorBox: (title = '', text = '') => showErrorBoxSync(title, text),
  openDialog: options => chooseFiles(JSON.parse(options!)).join('\n'),
  notify,
  open,
  setDefaultDevice,
};

process.send!(run());

function run(): ProgramResult {
  const SINGLE_THREADED = 2;
  const [, , taskName, ...args] = process.argv;
  try {
    tryOrWarn(() => {
      makeDpiAware();
      initializeCom(null, SINGLE_THREADED);
    });
    return { code: 0, output: String(TASKS[taskName as WindowsApiTask](...args) ?? ''), error: '' };
  } catch (error) {
    return { code: -1, output: '', error: String(error) };
  }
}

function chooseFiles({ title, defaultPath, filters = [], properties = [] }: OpenDialogOptions): string[] {
  const [FOLDERS, SEVERAL, EXISTING_FILES] = [0x20, 0x200, 0x1840];
  const foldersFlag = properties.includes('openDirectory') ? FOLDERS : 0;
  const severalFlag = properties.includes('multiSelections') ? SEVERAL : 0;
  using dialog = IFileOpenDialog.create();
  IFileOpenDialog.SetOptions(dialog, EXISTING_FILES | foldersFlag | severalFlag);
  if (title) IFileOpenDialog.SetTitle(dialog, title);
  // Pages may name a folder that doesn't exist.
  if (defaultPath) tryOrWarn(() => setStartFolder(dialog, defaultPath));
  const types = filters.flatMap(({ name, extensions }) => [name, toPatterns(extensions).join(';')]);
  if (filters.length > 0 && !foldersFlag) IFileOpenDialog.SetFileTypes(dialog, filters.length, types);
  return showDialog(dialog) ? readChosenPaths(dialog) : [];
}

function setStartFolder(dialog: ComObject, path: string): void {
  // Windows wants backslashes here.
  using folder = IShellItem.create(resolve(path));
  IFileOpenDialog.SetFolder(dialog, folder.pointer);
}

/** Returns false if the student cancels it. */
function showDialog(dialog: ComObject): boolean {
  const CANCELLED = 0x800704c7 | 0;
  try {
    IFileOpenDialog.Show(dialog, createTopmostWindow());
    return true;
  } catch (error) {
    if ((error as { code?: number }).code === CANCELLED) return false;
    throw error;
  }
}

function readChosenPaths(dialog: ComObject): string[] {
  const FILE_PATH = 0x80058000;
  using items = IFileOpenDialog.GetResults(dialog);
  return Array.from({ length: IShellItemArray.GetCount(items) }, (_, index) => {
    using item = IShellItemArray.GetItemAt(items, index);
    return IShellItem.GetDisplayName(item, FILE_PATH);
  });
}

/** An invisible window. Its dialogs appear above all other windows. */
function createTopmostWindow(): Pointer {
  const [TOPMOST, POPUP] = [8, 0x80000000];
  return createWindow(TOPMOST, 'Static', '', POPUP, 0, 0, 0, 0, null, null, null, null);
}

/** Shows a notification for six seconds, beside an icon of the client. */
function notify(appId = '', title = '', body = ''): void {
  const [ADD, REMOVE, ICON_TIP_AND_NOTE, FIRST_ICON] = [0, 2, 0x16, 1];
  const icon = {
    cbSize: 976,
    hWnd: createTopmostWindow(),
    uID: 1,
    uFlags: ICON_TIP_AND_NOTE,
    hIcon: loadIcon(getModuleHandle(null), FIRST_ICON),
    // koffi shortens texts that are too long.
    szTip: appId,
    szInfo: body,
    szInfoTitle: title,
  };
  if (!notifyIcon(ADD, icon)) throw new Error('Windows shows no icon');
  setTimeout(() => notifyIcon(REMOVE, icon), 6000);
}

/**
 * Opens a file, folder or address with its program. Without koffi, the Explorer does that, but reports no failure. The file
 * may be the installer that brings koffi back.
 */
function open(target = ''): void {
  const [NORMAL, HIGHEST_ERROR] = [1, 32];
  const result = tryOrWarn(() => shellExecute(null, null, target, null, null, NORMAL));
  if (result === undefined) openByExplorer(target);
  else if (result <= HIGHEST_ERROR) throw new Error(`Windows answers ${result}`);
}

function openByExplorer(target: string): void {
  // Windows ends all child processes with this one, except detached ones.
  const options = { detached: true, stdio: 'ignore', windowsVerbatimArguments: true } as const;
  // Without quotes, a comma or "=" would end the address.
  spawn(findSystemProgram('explorer'), [`"${target.replaceAll('"', '')}"`], options);
}

/**
 * Makes a sound device the default for all purposes. Programs are known to do that only with single-threaded COM, and in the
 * client's main process COM is multithreaded.
 */
function setDefaultDevice(id = ''): void {
  const [CONSOLE, MULTIMEDIA, COMMUNICATION] = [0, 1, 2];
  using policy = IPolicyConfig.create();
  for (const role of [CONSOLE, MULTIMEDIA, COMMUNICATION]) IPolicyConfig.SetDefaultEndpoint(policy, id, role);
}
