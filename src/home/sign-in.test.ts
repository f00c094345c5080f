import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { appGlobalEvent } from '../base/events/event-bus';
import { globalEventHub, IAppGlobalEventEnumV2 } from '../base/events/lifecycle-hub';
import { localData } from '../base/store/local-data';
import { appState, STATE } from '../base/store/state-hub';
import { studentAppConfig } from '../config';
import { doubleCloud } from '../network';
import { grayControl } from '../settings/gray-control';
import { network, windows } from '../shell';
import type { Page } from '../shell/types';
import { handleLogin, handleLogout } from './sign-in';
import { upcalls } from './upcalls';

vi.unmock('../shell');

const events: string[] = [];
const record = (name: string) => async () => void events.push(name);
const page = {
  send: (channel: string, { fromid }: { fromid: number }) => events.push(`${channel} to ${fromid}`),
  executeJavaScript: record('snapshot'),
} as unknown as Page;

beforeEach(() => {
  studentAppConfig._bootstrap();
  vi.spyOn(localData, 'get').mockReturnValue({ tel: '138' });
  vi.spyOn(localData, 'set').mockReturnValue();
  vi.spyOn(network.cookies, 'get').mockResolvedValue([{ name: 'RIROVO', value: 's' }]);
  vi.spyOn(network.cookies, 'set').mockResolvedValue();
  vi.spyOn(network.cookies, 'clear').mockResolvedValue();
  vi.spyOn(windows, 'byId').mockReturnValue(null);
  vi.spyOn(doubleCloud, 'updateBeforeClassRules').mockImplementation(record('rules'));
  vi.spyOn(grayControl, 'whenLogin').mockImplementation(record('switches'));
  vi.spyOn(upcalls, 'checkUpdate').mockRejectedValue(new Error('no update service'));
  globalEventHub.on(IAppGlobalEventEnumV2.APP_LOGIN, ({ uid }) => void events.push(`LOGIN ${uid}`));
});

afterEach(() => {
  handleLogout();
  vi.restoreAllMocks();
  appGlobalEvent.removeAllListeners(IAppGlobalEventEnumV2.APP_LOGIN);
  events.length = 0;
});

const signIn = (uid: string) => handleLogin(page, ['2', ['138', uid, '']]);

test('a sign-in is announced after the page has the system information, and rules and switches are loaded', async () => {
  await signIn('7');
  expect(events).toEqual(['SystemInfo to 2', 'rules', 'switches', 'LOGIN 7', 'snapshot']);
});

test('a second sign-in of the same student is ignored while the first one is not finished', async () => {
  await Promise.all([signIn('7'), signIn('7')]);
  expect(events.filter(event => event.startsWith('LOGIN'))).toEqual(['LOGIN 7']);
});

test('a student who signs in again with a new session uses the new one', async () => {
  await signIn('7');
  await handleLogin(page, ['2', ['138', '7', 'new']]);
  expect(appState.getState(STATE.USER.COOKIE)).toContain('RIROVO=new');
});

test('a sign-in is dropped when another student signs in or the student signs out meanwhile', async () => {
  await Promise.all([signIn('7'), signIn('8')]);
  expect(events.filter(event => event.startsWith('LOGIN'))).toEqual(['LOGIN 8']);
  const lateSignIn = signIn('9');
  handleLogout();
  await lateSignIn;
  expect(events).not.toContain('LOGIN 9');
  expect(appState.getState(STATE.USER.COOKIE)).toBe('');
});

test('a student who signs in, out and in again is announced once, and nobody while the client quits', async () => {
  const firstSignIn = signIn('7');
  handleLogout();
  await Promise.all([firstSignIn, signIn('7')]);
  expect(events.filter(event => event.startsWith('LOGIN'))).toEqual(['LOGIN 7']);
  const lateSignIn = signIn('8');
  globalEventHub.emit(IAppGlobalEventEnumV2.APP_BEFORE_QUIT, { prevent: () => {}, waitFor: () => {} });
  await lateSignIn;
  expect(events).not.toContain('LOGIN 8');
});

test.each(['', undefined, '0'])(
  'a sign-in without a student id ("%s") keeps the current student',
  async uid => {
    await signIn('7');
    await handleLogin(page, ['2', ['138', uid, '']]);
    expect(appState.getState(STATE.USER.UID)).toBe('7');
  },
);

test('a silent service holds a sign-in up for a few seconds at most', async () => {
  vi.spyOn(doubleCloud, 'updateBeforeClassRules').mockReturnValue(new Promise(() => {}));
  vi.spyOn(grayControl, 'whenLogin').mockReturnValue(new Promise(() => {}));
  const startTime = Date.now();
  await signIn('7');
  expect(events).toContain('LOGIN 7');
  expect(Date.now() - startTime).toBeLessThan(6000);
});

test('a sign-out leaves nothing of the session, and the same student can sign in again', async () => {
  await signIn('7');
  handleLogout();
  expect(appState.getState(STATE.USER.COOKIE)).toBe('');
  expect(studentAppConfig._getUid()).toBe('');
  await signIn('7');
  expect(events.filter(event => event.startsWith('LOGIN'))).toEqual(['LOGIN 7', 'LOGIN 7']);
});
