/** The COM objects of Windows that the client uses, with those of their methods that it calls. */
import { ShellError } from '../../tools/errors';
import { declareFunction, loadKoffi, type Pointer } from './native';

export const initializeCom = declareFunction<number>(
  'ole32.dll',
  'int32 CoInitializeEx(void *reserved, uint32 model)',
);
const createInstance = declareFunction<number>(
  'ole32.dll',
  'int32 CoCreateInstance(void *classId, void *outer, uint32 context, void *interfaceId, _Out_ void **object)',
);
const createShellItem = declareFunction<number>(
  'shell32.dll',
  'int32 SHCreateItemFromParsingName(str16 path, void *context, void *interfaceId, _Out_ void **item)',
);
const readGuid = declareFunction<number>('ole32.dll', 'int32 CLSIDFromString(str16 text, void *guid)');
const freeMemory = declareFunction<void>('ole32.dll', 'void CoTaskMemFree(void *memory)');

/** Declared with `using`, it is released at the end of the block. */
export class ComObject implements Disposable {
  constructor(readonly pointer: Pointer) {}

  [Symbol.dispose](): void {
    release(this);
  }
}

/**
 * Declares a method: its position in the object's table of functions, and its parameters. An `_Out_` at their end is
 * the result. The caller leaves it out, and gets what `read` makes of it.
 */
function declareMethod<Result = void>(
  position: number,
  parameters = '',
  read = (value: unknown) => value as Result,
): (self: ComObject, ...args: unknown[]) => Result {
  let type: ReturnType<typeof import('koffi').proto> | undefined;
  return ({ pointer }, ...args) => {
    const { call, decode, proto } = loadKoffi();
    type ??= proto(`int32 (void *self${parameters && `, ${parameters}`})`);
    const method = decode(decode(pointer, 'void *'), 8 * position, 'void *');
    const result = [null];
    throwOnError(call(method, type, pointer, ...args, ...(parameters.includes('_Out_') ? [result] : [])));
    return read(result[0]);
  };
}

const release = declareMethod(2);
const toComObject = (pointer: unknown) => new ComObject(pointer as Pointer);

/** Reads a text that Windows has allocated, and frees its memory. */
export function takeText(pointer: unknown): string {
  const value = loadKoffi().decode(pointer, 'char16_t', -1);
  freeMemory(pointer);
  return value;
}

/** The object's methods may run in any process. */
const ANY_CONTEXT = 23;

function createObject(classId: string, interfaceId: string): ComObject {
  const MULTITHREADED = 0;
  initializeCom(null, MULTITHREADED);
  const result: [Pointer] = [null];
  throwOnError(createInstance(parseGuid(classId), null, ANY_CONTEXT, parseGuid(interfaceId), result));
  return toComObject(result[0]);
}

export function parseGuid(id: string): Buffer {
  const bytes = Buffer.alloc(16);
  throwOnError(readGuid(`{${id}}`, bytes));
  return bytes;
}

function throwOnError(code: number): void {
  if (code < 0) throw new ShellError('refused', `Windows answers 0x${(code >>> 0).toString(16)}`, { code });
}

export const IMMDeviceEnumerator = {
  create: () => createObject('BCDE0395-E52F-467C-8E3D-C4579291692E', 'A95664D2-9614-4F35-A746-DE8DB63617E6'),
  EnumAudioEndpoints: declareMethod(3, 'int flow, uint32 states, _Out_ void **devices', toComObject),
  GetDefaultAudioEndpoint: declareMethod(4, 'int flow, int role, _Out_ void **device', toComObject),
};
export const IMMDeviceCollection = {
  GetCount: declareMethod<number>(3, '_Out_ uint32 *count'),
  Item: declareMethod(4, 'uint32 index, _Out_ void **device', toComObject),
};
export const IMMDevice = {
  Activate: declareMethod(
    3,
    'void *interfaceId, uint32 context, void *parameters, _Out_ void **object',
    toComObject,
  ),
  OpenPropertyStore: declareMethod(4, 'uint32 access, _Out_ void **properties', toComObject),
  GetId: declareMethod(5, '_Out_ void **id', takeText),
};
export const IPropertyStore = {
  GetValue: declareMethod(5, 'void *key, void *value'),
};
export const IAudioEndpointVolume = {
  of: (device: ComObject) =>
    IMMDevice.Activate(device, parseGuid('5CDF2C82-841E-4546-9722-0CF74078229A'), ANY_CONTEXT, null),
  SetMasterVolumeLevelScalar: declareMethod(7, 'float level, void *context'),
  GetMasterVolumeLevelScalar: declareMethod<number>(9, '_Out_ float *level'),
  SetMute: declareMethod(14, 'int mute, void *context'),
  GetMute: declareMethod<number>(15, '_Out_ int *mute'),
};
/** Not in the header files, but the same since Windows 7: programs that switch between devices use it. */
export const IPolicyConfig = {
  create: () => createObject('870AF99C-171D-4F9E-AF0D-E63DF40C2BC9', 'F8679F50-850A-41CF-9C72-430F290290C8'),
  SetDefaultEndpoint: declareMethod(13, 'str16 device, int role'),
};

export const IFileOpenDialog = {
  create: () => createObject('DC1C5A9C-E88A-4DDE-A5A1-60F82A20AEF7', 'D57C7288-D4AD-4768-BE02-9D969532D960'),
  Show: declareMethod(3, 'void *owner'),
  SetFileTypes: declareMethod(4, 'uint32 count, str16 *types'),
  SetOptions: declareMethod(9, 'uint32 options'),
  SetFolder: declareMethod(12, 'void *folder'),
  SetTitle: declareMethod(17, 'str16 title'),
  GetResults: declareMethod(27, '_Out_ void **items', toComObject),
};
export const IShellItemArray = {
  GetCount: declareMethod<number>(7, '_Out_ uint32 *count'),
  GetItemAt: declareMethod(8, 'uint32 index, _Out_ void **item', toComObject),
};
export const IShellItem = {
  /** The file or folder at this path. */
  create(path: string): ComObject {
    const result: [Pointer] = [null];
    throwOnError(createShellItem(path, null, parseGuid('43826D1E-E718-42EE-BC55-A1E261C37BFE'), result));
    return toComObject(result[0]);
  },
  GetDisplayName: declareMethod(5, 'uint32 form, _Out_ void **name', takeText),
};
