import type { Page, Rectangle } from '../shell/types';
import { ContainerSignalType, ContainerState, type Hooks } from '../vocabulary';

export const CONTAINER_ID_PREFIX = 'container_';
/** Milliseconds that a page has for one hook. */
export const CONTAINER_TIMEOUT_TIME = 15_000;
/**
 * Retries of a failed signal or command. `BEFORECLASS_…` limits the start attempts of a container over the home window.
 */
export const CONTAINER_RETRY_MAX = 3;
export const AI_CONTAINER_RETRY_MAX = 3;
export const BEFORECLASS_CONTAINER_RETRY_MAX = 1;

/** The container's state after its page has acknowledged a hook. */
export const nextStateMap: Readonly<Record<Hooks, ContainerState>> = {
  LOAD: ContainerState.LOADED,
  BOOTSTRAP: ContainerState.ACTIVE,
  UPDATE: ContainerState.ACTIVE,
  PAUSE: ContainerState.INACTIVE,
  RESUME: ContainerState.ACTIVE,
  RESET: ContainerState.ACTIVE,
  DESTROY: ContainerState.DESTROYED,
};

/** The kind of signal that a hook carries out. */
export const convertTask2signalType: Readonly<Partial<Record<Hooks, ContainerSignalType>>> = {
  BOOTSTRAP: ContainerSignalType.Bootstrap,
  UPDATE: ContainerSignalType.Update,
  RESET: ContainerSignalType.Reset,
  DESTROY: ContainerSignalType.Close,
};

export const bootstrapCommonParamsDefault = {
  uid: 0,
  courseId: 0,
  lessonId: 0,
  groupId: 0,
  classId: 0,
  liveRoomId: 0,
  cuid: '',
  isRecovery: false,
  isHalfLive: false,
  isLowDevice: false,
  isPlayback: false,
  isInApp: false,
  isInPC: true,
  isForeignCourse: false,
  userRole: '2',
  pathInfo: '',
  pathMode: '',
  policy: '',
  vc: 0,
  druvvc: 0,
  tuvovc: 0,
};

/** The view that a window has lent to a container. */
export interface ContainerView {
  readonly page: Page;
  /** Asks the window to end the view. */
  remove(): void;
}

export interface ContainerLoadOptions extends Rectangle {
  name: string;
  sourceType: number;
  /** The package's entry page, a local file. */
  url: string;
  zIndex?: number;
  urlSearch?: { query?: Record<string, unknown> };
  parentBVName?: string;
}

/** What a window does for its containers. */
export interface HostWindowAdaptor {
  load(options: ContainerLoadOptions): Promise<ContainerView>;
  checkAlive(name: string): boolean;
  destroyBrowserView(name: string): Promise<unknown>;
}

export interface SignalIndex {
  signalNo: { signo: number; type: number }[];
  [key: string]: unknown;
}

/** A courseware package as it is registered with a window. */
export interface ContainerConfig {
  /** Unique in its registry, and the name of its view. */
  containerName: string;
  sourceType: number;
  /** Holds index.html and the signal index. */
  rootPath: string;
  resourcePath?: string;
  resourceSplit?: number;
  isAIClass?: number;
  /** Place and size of its view, where a load names none. */
  location: Rectangle;
  zIndex?: number;
  urlSearch?: { query?: Record<string, unknown> };
  parentBVName?: string;
  hostWindow: HostWindowAdaptor;
  containerStartParams?: Record<string, unknown>;
  /** There is no signal index: commands alone drive it. */
  noSignalConfig?: boolean;
  signalConfig?: SignalIndex;
}
