import type { SwitchSettings } from '../../src/vocabulary/contracts/devtools';

/** The hosts between which the first switch chooses. */
const {
  VITE_ONLINE_HOST = 'https://www.velmora.example',
  VITE_TEST_HOST = 'https://www.velmora-test.example',
} = import.meta.env;

export const isOnlineHost = (appHost: string): boolean => appHost.includes(new URL(VITE_ONLINE_HOST).host);
export const hostOf = (isOnline: boolean): string => (isOnline ? VITE_ONLINE_HOST : VITE_TEST_HOST);

/** What the form holds: switches are on or off, the number is text while it is typed. */
export interface SettingsForm {
  appHost: string;
  appMainHome: string;
  streamDomain: string;
  feLogCounter: string | number;
  tips: boolean;
  xunjian: boolean;
  openPreview: boolean;
  openDevApi: boolean;
  openProxy: boolean;
}

type Config = Readonly<Record<string, unknown>>;
const textOf = (value: unknown) => (value === undefined || value === null ? '' : String(value));

/** Test environments write a switch as 1, "1" or true. */
export const toSettingsForm = (config: Config): SettingsForm => ({
  appHost: textOf(config.appHost),
  appMainHome: textOf(config.appMainHome),
  streamDomain: textOf(config.streamDomain),
  feLogCounter: textOf(config.feLogCounter),
  tips: Boolean(config.tips),
  xunjian: Boolean(config.xunjian),
  openPreview: Boolean(config.openPreview),
  openDevApi: Boolean(config.openDevApi),
  openProxy: Boolean(config.openProxy),
});

const toNumber = (isOn: boolean) => (isOn ? 1 : 0);

export const settingsOf = (form: SettingsForm): SwitchSettings => ({
  appHost: form.appHost,
  appMainHome: form.appMainHome,
  tips: toNumber(form.tips),
  xunjian: toNumber(form.xunjian),
  streamDomain: form.streamDomain,
  feLogCounter: Number(form.feLogCounter),
  openDevApi: toNumber(form.openDevApi),
  openProxy: toNumber(form.openProxy),
  openPreview: toNumber(form.openPreview),
});
