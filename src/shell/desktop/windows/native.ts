/**
 * The functions of Windows that the client calls, declared as in the header files of Windows. koffi carries out the
 * calls, and is loaded by the first one.
 */
import { dirname, join } from 'node:path';
import { isSea } from 'node:sea';
import { ShellError } from '../../tools/errors';

type Koffi = typeof import('koffi');
/** A pointer or handle. */
export type Pointer = object | null;

/**
 * An installed client has the library beside its program, because Windows may refuse one from the user's own folder. If
 * it is missing there, the client must not search for it as a package: every user can write into `C:\node_modules`.
 */
const LIBRARY_PATH = isSea()
  ? join(dirname(process.execPath), 'resources/koffi.node')
  : 'koffi/build/koffi/win32_x64/koffi.node';
let library: Koffi | undefined;
let loadError: unknown;

/** Loads the library once, also after a failure: Windows may tell the student each time that it has blocked a file. */
export function loadKoffi(): Koffi {
  if (loadError) throw loadError;
  try {
    library ??= require(LIBRARY_PATH) as Koffi;
    return library;
  } catch (error) {
    loadError = error;
    throw error;
  }
}

/**
 * Declares a function of a system library. `structures` has the members of the records in the declaration. A `BOOL` of
 * Windows is an `int`: the `bool` of koffi has only one byte.
 */
export function declareFunction<Result>(
  libraryName: string,
  declaration: string,
  structures: Record<string, Record<string, string>> = {},
): (...args: unknown[]) => Result {
  let nativeFunction: ((...args: unknown[]) => Result) | undefined;
  return (...args) => {
    if (!nativeFunction) {
      for (const [name, members] of Object.entries(structures)) loadKoffi().struct(name, members);
      nativeFunction = loadKoffi().load(libraryName).func(declaration);
    }
    return nativeFunction(...args);
  };
}

/** Returns undefined after a failure, as on a computer whose administrator forbids koffi. */
export function tryOrWarn<Result>(call: () => Result): Result | undefined {
  try {
    return call();
  } catch (error) {
    console.warn(error);
    return undefined;
  }
}

/** Without this call, Windows draws the process's windows small and enlarges them, which blurs them on a scaled screen. */
export const makeDpiAware = declareFunction<number>('user32.dll', 'int SetProcessDPIAware()');
export const messageBox = declareFunction<number>(
  'user32.dll',
  'int MessageBoxW(void *owner, str16 text, str16 title, uint32 kind)',
);
export const createWindow = declareFunction<Pointer>(
  'user32.dll',
  'void *CreateWindowExW(uint32 look, str16 kind, str16 title, uint32 style, int x, int y, int width, int height, void *parent, void *menu, void *program, void *data)',
);
export const loadIcon = declareFunction<Pointer>(
  'user32.dll',
  'void *LoadIconW(void *program, uintptr_t id)',
);
export const getModuleHandle = declareFunction<Pointer>('kernel32.dll', 'void *GetModuleHandleW(str16 name)');
export const notifyIcon = declareFunction<number>(
  'shell32.dll',
  'int Shell_NotifyIconW(uint32 action, NOTIFYICONDATAW *icon)',
  {
    NOTIFYICONDATAW: {
      cbSize: 'uint32',
      hWnd: 'void *',
      uID: 'uint32',
      uFlags: 'uint32',
      uCallbackMessage: 'uint32',
      hIcon: 'void *',
      szTip: 'char16_t[128]',
      dwState: 'uint32',
      dwStateMask: 'uint32',
      szInfo: 'char16_t[256]',
      uVersion: 'uint32',
      szInfoTitle: 'char16_t[64]',
      dwInfoFlags: 'uint32',
      guidItem: 'uint32[4]',
      hBalloonIcon: 'void *',
    },
  },
);
/** Returns a number above 32 if it has worked. */
export const shellExecute = declareFunction<number>(
  'shell32.dll',
  'intptr_t ShellExecuteW(void *owner, str16 verb, str16 file, str16 parameters, str16 folder, int show)',
);

const findNextWindow = declareFunction<Pointer>(
  'user32.dll',
  'void *FindWindowExW(void *parent, void *before, str16 kind, str16 title)',
);
const readTitle = declareFunction<number>(
  'user32.dll',
  'int GetWindowTextW(void *window, void *text, int length)',
);
const isMinimized = declareFunction<number>('user32.dll', 'int IsIconic(void *window)');
/** Doesn't wait for the window's program, which may hang. */
const showWindow = declareFunction<number>('user32.dll', 'int ShowWindowAsync(void *window, int how)');

/** Looks for the mark anywhere in the titles, because the browser may add its own name at their end. */
function findWindow(mark: string): Pointer {
  const MAX_LENGTH = 1024;
  const titleBuffer = Buffer.alloc(2 * MAX_LENGTH);
  let window = findNextWindow(null, null, null, null);
  while (window) {
    const length = readTitle(window, titleBuffer, MAX_LENGTH);
    if (titleBuffer.toString('utf16le', 0, 2 * length).includes(mark)) return window;
    window = findNextWindow(null, window, null, null);
  }
  return null;
}

/**
 * Hides the window that has `mark` in its title. Returns null if there is none, or if it isn't minimised: the browser
 * can bring back only minimised windows.
 */
export function hideMinimizedWindow(mark: string): Pointer {
  const HIDE = 0;
  const window = findWindow(mark);
  if (!window || !isMinimized(window)) return null;
  showWindow(window, HIDE);
  return window;
}

/** Undoes `hideMinimizedWindow`. The window stays minimised, unless the browser has restored it meanwhile. */
export function showHiddenWindow(window: Pointer): void {
  const SHOW_IN_CURRENT_STATE = 8;
  showWindow(window, SHOW_IN_CURRENT_STATE);
}

const allowForeground = declareFunction<number>('user32.dll', 'int AllowSetForegroundWindow(uint32 process)');

/**
 * Lets other programs bring their windows to the front until the student's next click or key. Only a program that the
 * student has just started or used can allow that.
 */
export function letOtherProgramsComeToFront(): void {
  const ANY_PROCESS = 0xffffffff;
  allowForeground(ANY_PROCESS);
}

export const openProcess = declareFunction<Pointer>(
  'kernel32.dll',
  'void *OpenProcess(uint32 access, int inherit, uint32 pid)',
);
export const closeHandle = declareFunction<number>('kernel32.dll', 'int CloseHandle(void *handle)');
export const getProcessMemory = declareFunction<number>(
  'kernel32.dll',
  'int K32GetProcessMemoryInfo(void *process, _Out_ PROCESS_MEMORY_COUNTERS *counters, uint32 size)',
  {
    PROCESS_MEMORY_COUNTERS: {
      cb: 'uint32',
      PageFaultCount: 'uint32',
      PeakWorkingSetSize: 'size_t',
      WorkingSetSize: 'size_t',
      QuotaPeakPagedPoolUsage: 'size_t',
      QuotaPagedPoolUsage: 'size_t',
      QuotaPeakNonPagedPoolUsage: 'size_t',
      QuotaNonPagedPoolUsage: 'size_t',
      PagefileUsage: 'size_t',
      PeakPagefileUsage: 'size_t',
    },
  },
);

export const setThreadExecutionState = declareFunction<number>(
  'kernel32.dll',
  'uint32 SetThreadExecutionState(uint32 state)',
);
export const getTickCount = declareFunction<number>('kernel32.dll', 'uint32 GetTickCount()');
export const getLastInputInfo = declareFunction<number>(
  'user32.dll',
  'int GetLastInputInfo(_Inout_ LASTINPUTINFO *info)',
  { LASTINPUTINFO: { cbSize: 'uint32', dwTime: 'uint32' } },
);
const querySession = declareFunction<number>(
  'wtsapi32.dll',
  'int WTSQuerySessionInformationW(void *server, uint32 session, int kind, _Out_ void **info, _Out_ uint32 *size)',
);
const freeSessionInfo = declareFunction<void>('wtsapi32.dll', 'void WTSFreeMemory(void *info)');
const registerPowerEvents = declareFunction<number>(
  'powrprof.dll',
  'uint32 PowerRegisterSuspendResumeNotification(uint32 flags, void **recipient, _Out_ void **handle)',
);

export function isScreenLocked(): boolean {
  const [CURRENT_SESSION, SESSION_INFO, FLAGS_OFFSET, LOCKED] = [0xffffffff, 25, 16, 0];
  const info: [Pointer] = [null];
  if (!querySession(null, CURRENT_SESSION, SESSION_INFO, info, [0])) return false;
  const flags = loadKoffi().decode(info[0], FLAGS_OFFSET, 'int32');
  freeSessionInfo(info[0]);
  return flags === LOCKED;
}

/** Passes the number of each power event (`PBT_APM...`) to the listener. */
export function followPowerEvents(listener: (eventCode: number) => void): void {
  const NOTIFY_CALLBACK = 2;
  const { pointer, proto, register } = loadKoffi();
  const type = pointer(proto('uint32 PowerListener(void *context, uint32 event, void *setting)'));
  const callback = register((_: Pointer, eventCode: number) => {
    listener(eventCode);
    return 0;
  }, type);
  const error = registerPowerEvents(NOTIFY_CALLBACK, [callback, null], [null]);
  if (error !== 0) throw new ShellError('refused', `Windows reports no power events: error ${error}`);
}
