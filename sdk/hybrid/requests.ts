/** Actions that send requests and logs through the app, store values in it, or ask about the student and the device. */
import type { Data, Handler } from '../native/reply';
import {
  actionForReply,
  actionWithData,
  actionWithOutcomes,
  actionWithReply,
  check,
  type DataWith,
  requireData,
  requireField,
  requireHandler,
  send,
  sendChecked,
} from './action';

const NO_CALLBACK = 'callback is not function';

export function getCommonParameters(handler: Handler): false | undefined {
  console.log('trigger  getCommonParameters');
  console.log('handleHybrid');
  return sendChecked('common', [requireHandler(NO_CALLBACK, false)], {}, handler);
}

const updateScore = actionWithOutcomes('scoreUpdate');
export const scoreUpdate = (handlers: { success?: Handler; notFound?: Handler } = {}) =>
  updateScore({ ...handlers, data: {} });

export const commonLog = actionWithData('nlog');
export const liveNlog = actionWithData('liveNlog');
export const runtimeLog = actionWithData('logReport');
export const requestDataFromNative = actionWithData('requestDataFromNative');

/** Writes `content` to the app's log. Without content an error is logged, but the action is still sent. */
export function appConsoleLog(data?: DataWith<'content', unknown>): void {
  if (!data?.content) console.error('content is undefined');
  send('logcat', data);
}

export interface HttpRequest extends Data {
  type: 'post';
  url: string;
  params?: Data;
}

/** Sends a request through the app. Only POST is supported. `handler` is called with the app's reply. */
export function request(options: HttpRequest, handler?: Handler): void {
  const checks = [
    requireField('type', 'http type is required'),
    check(data => data?.type === 'post', 'http type only support post'),
    requireField('url', 'http url is required'),
  ];
  if (options) options.params ??= {};
  sendChecked('httpRequst', checks, options, handler);
}

export const timeSync = actionWithReply<Data | undefined>(
  'TimeSynchronization',
  requireHandler(NO_CALLBACK, false),
);

export interface StoredValue extends Data {
  saveKey: string;
  saveType: '1' | '2';
}
const storedValueChecks = [
  requireField('saveKey', 'saveKey is required'),
  requireField('saveType', 'saveType is required'),
  check(data => data?.saveType === '1' || data?.saveType === '2', 'saveType must be 1 or 2'),
];
export const setStorage = actionWithData<StoredValue>('storage', ...storedValueChecks);
export const getStorage = actionWithReply<StoredValue>('getStorageValue', ...storedValueChecks);

interface MemoryKey {
  key: string;
  /** Whether the app's other pages see the value, too. */
  global?: unknown;
}
const requireKey = requireField('k', 'key is undefined');
/** Stores `value` in the app's memory under `key`. */
export const setMemory = (entry: MemoryKey & { value: unknown }) =>
  sendChecked('memData', [requireKey], { op: 'set', k: entry?.key, v: entry?.value, g: entry?.global });
/** Asks the app for the value that `setMemory` has stored under `key`. */
export function getMemory(entry: MemoryKey, handler: Handler) {
  const data = { op: 'get', k: entry?.key, g: entry?.global };
  return sendChecked('memData', [requireKey, requireHandler(NO_CALLBACK, false)], data, handler);
}

export const download = actionWithReply<DataWith<'url' | 'type'>>(
  'downloadMedia',
  requireData('data is undefined', false),
  requireField('url', 'url is undefined', false),
  requireField('type', 'type is undefined', false),
);
export const copyToClipboard = actionWithData<DataWith<'content'>>(
  'copyToClipboard',
  requireField('content', 'content is undefined', false),
);

export const isWifi = actionForReply('isWIFI', requireHandler(NO_CALLBACK, false));
export const getSelectGrade = actionForReply('getSelectGrade', requireHandler('callback is not a function'));
export const getLocation = actionForReply('getLocation', requireHandler('callback is not a function', false));
export const getUserinfo = actionForReply(
  'getuserinfo',
  requireHandler('getuserinfo callback is not a function', false),
);
export const checkIsLogin = actionForReply(
  'is_login',
  requireHandler('checkIsLogin callback is not a function', false),
);

export interface LoginRequest {
  /** "mall", "for-result", or the name of another sign-in action of the app. */
  action?: string;
  data?: Data;
  callback?: Handler;
}

/** Asks the app to sign the student in. `callback` is called with the app's reply; "for-result" requires it. */
export function login(request?: LoginRequest): false | undefined {
  const { action = 'login', data, callback } = request ?? {};
  if (action === 'mall') return sendChecked('loginMall', [], {}, callback);
  if (action !== 'for-result') return sendChecked(action, [], data, callback);
  const requireCallback = requireHandler('loginForResult callback is not a function', false);
  return sendChecked('loginForResult', [requireCallback], data, callback);
}
