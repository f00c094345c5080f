/** Between the developers' windows and the main process. Each channel serves the page of its own window alone. */
import { channelsFor, prefixed } from './channel';

const { message, request } = channelsFor('managing');

/** A message that wants an answer: `__callback__` names the channel on which the page waits for it. */
interface Question {
  __callback__?: string;
}
/** A view, by the id of its page. */
interface ViewReference {
  id: number;
}

export type ViewBounds = Record<'x' | 'y' | 'width' | 'height', number>;

/** What the debug window opens by name. */
export type DebugPlace = 'log' | 'config' | 'runtime' | 'lorqPath' | 'store' | 'actionDebug';
export type CollectionCommand = 'start' | 'stop' | 'export' | 'startContentTracing';

/** Messages from the debug window's page. A message's argument is sent as a JSON text, in a list of one. */
export const debugMessages = prefixed('debug:', {
  /** Without a window the answer is an empty record. */
  getCurrentBw: message<(question: Question) => Partial<TargetWindowInfo>>(),
  getCurrentBv: message<(question: Question) => TargetViewInfo[]>(),
  toggleBwDevTool: message<() => void>(),
  toggleBvDevTool: message<(view: ViewReference) => void>(),
  setTop: message<(view: ViewReference) => void>(),
  setBounds: message<(view: ViewReference & { bounds: ViewBounds }) => void>(),
  removeBv: message<(view: ViewReference) => void>(),
  addBv: message<(view: ViewReference) => void>(),
  openPath: message<(place: DebugPlace) => void>(),
  closeSelf: message<() => void>(),
  collect_perf: message<(command: { type: CollectionCommand }) => void>(),
});

/** What the same page can ask through `JSBridge`. */
export const debugToolChannels = prefixed('debugTool/', {
  getNowBV: request<() => TargetViewInfo[]>(),
  getNowBW: request<() => Partial<TargetWindowInfo>>(),
  /** Opens the window's developer tools, or closes them. */
  toggleNowWin: request<() => void>(),
  toggleBV: request<(id: number) => void>(),
  openPath: request<(place: DebugPlace) => void>(),
  closeSelf: message<() => void>(),
});

/** The window that the debug tools are about. */
export interface TargetWindowInfo {
  id: number;
  pid: number;
  title: string;
  url: string;
  /** With "Test" the debug window opens without a code. */
  envType?: string;
}

export interface TargetViewInfo {
  id: number;
  pid: number;
  url: string;
  name: string;
  /** The name by which pages know the view. */
  alias?: string;
}

/** The settings that testers can change, in the form of the configuration file. */
export interface SwitchSettings {
  appHost: string;
  appMainHome: string;
  tips: 0 | 1;
  xunjian: 0 | 1;
  streamDomain: string;
  feLogCounter: number;
  openDevApi: 0 | 1;
  openProxy: 0 | 1;
  openPreview: 0 | 1;
}

/** Messages from the page on which testers change the environment. Their arguments are sent in the same form. */
export const environmentMessages = {
  SET_CONFIG: message<(settings: SwitchSettings) => void>(),
  TestGoClassRoom: message<(room: { enter: string }) => void>(),
};

export interface EnvironmentPushes {
  /** The configuration file's record; null when it can't be read. */
  INIT_DATA(config: object | null): void;
  /** The settings have been saved. */
  IS_UPDATA(): void;
}
