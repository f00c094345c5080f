/** The student, the app's requests and logs, what it stores, and what the device has. */
import type { Data, Handler } from '../native/reply';
import {
  ask,
  check,
  choose,
  has,
  hasData,
  hasHandler,
  hear,
  send,
  sendChecked,
  tell,
  type With,
} from './action';

const NO_CALLBACK = 'callback is not function';

export function getCommonParameters(handler: Handler): false | undefined {
  console.log('trigger  getCommonParameters');
  console.log('handleHybrid');
  return sendChecked('common', [hasHandler(NO_CALLBACK, false)], {}, handler);
}

const updateScore = choose('scoreUpdate');
export const scoreUpdate = (handlers: { success?: Handler; notFound?: Handler } = {}) =>
  updateScore({ ...handlers, data: {} });

export const commonLog = tell('nlog');
export const liveNlog = tell('liveNlog');
export const runtimeLog = tell('logReport');
export const requestDataFromNative = tell('requestDataFromNative');

/** Is sent without content too. */
export function appConsoleLog(data?: With<'content', unknown>): void {
  if (!data?.content) console.error('content is undefined');
  send('logcat', data);
}

export interface HttpRequest extends Data {
  type: 'post';
  url: string;
  params?: Data;
}

export function request(options: HttpRequest, handler?: Handler): void {
  const checks = [
    has('type', 'http type is required'),
    check(data => data?.type === 'post', 'http type only support post'),
    has('url', 'http url is required'),
  ];
  if (options) options.params ??= {};
  sendChecked('httpRequst', checks, options, handler);
}

export const timeSync = ask<Data | undefined>('TimeSynchronization', hasHandler(NO_CALLBACK, false));

export interface StoredValue extends Data {
  saveKey: string;
  saveType: '1' | '2';
}
const namesStoredValue = [
  has('saveKey', 'saveKey is required'),
  has('saveType', 'saveType is required'),
  check(data => data?.saveType === '1' || data?.saveType === '2', 'saveType must be 1 or 2'),
];
export const setStorage = tell<StoredValue>('storage', ...namesStoredValue);
export const getStorage = ask<StoredValue>('getStorageValue', ...namesStoredValue);

interface MemoryKey {
  key: string;
  /** Seen by the app's other pages. */
  global?: unknown;
}
const hasKey = has('k', 'key is undefined');
export const setMemory = (entry: MemoryKey & { value: unknown }) =>
  sendChecked('memData', [hasKey], { op: 'set', k: entry?.key, v: entry?.value, g: entry?.global });
export function getMemory(entry: MemoryKey, handler: Handler) {
  const data = { op: 'get', k: entry?.key, g: entry?.global };
  return sendChecked('memData', [hasKey, hasHandler(NO_CALLBACK, false)], data, handler);
}

export const download = ask<With<'url' | 'type'>>(
  'downloadMedia',
  hasData('data is undefined', false),
  has('url', 'url is undefined', false),
  has('type', 'type is undefined', false),
);
export const copyToClipboard = tell<With<'content'>>(
  'copyToClipboard',
  has('content', 'content is undefined', false),
);

export const isWifi = hear('isWIFI', hasHandler(NO_CALLBACK, false));
export const getSelectGrade = hear('getSelectGrade', hasHandler('callback is not a function'));
export const getLocation = hear('getLocation', hasHandler('callback is not a function', false));
export const getUserinfo = hear('getuserinfo', hasHandler('getuserinfo callback is not a function', false));
export const checkIsLogin = hear('is_login', hasHandler('checkIsLogin callback is not a function', false));

export interface LoginRequest {
  /** "mall", "for-result", or the app's own name of it. */
  action?: string;
  data?: Data;
  callback?: Handler;
}

export function login(request?: LoginRequest): false | undefined {
  const { action = 'login', data, callback } = request ?? {};
  if (action === 'mall') return sendChecked('loginMall', [], {}, callback);
  if (action !== 'for-result') return sendChecked(action, [], data, callback);
  const isHeard = hasHandler('loginForResult callback is not a function', false);
  return sendChecked('loginForResult', [isHeard], data, callback);
}
