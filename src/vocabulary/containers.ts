import { enumOf, type ValueOf } from './table';

/** Lifecycle hooks of a container's page. The page reports each that it has finished; only LOAD isn't sent to it. */
export const Hooks = enumOf('LOAD', 'BOOTSTRAP', 'UPDATE', 'DESTROY', 'PAUSE', 'RESUME', 'RESET');
export type Hooks = ValueOf<typeof Hooks>;

export const ContainerState = enumOf(
  'NONE',
  'LOADING',
  'LOADED',
  'BOOTSTRAPPING',
  'ACTIVE',
  'UPDATING',
  'RESETTING',
  'PAUSING',
  'INACTIVE',
  'RESUMING',
  'DESTROYING',
  'DESTROYED',
  'TIMEOUT',
);
export type ContainerState = ValueOf<typeof ContainerState>;

/**
 * Kind of a signal dispatched to a container. The number is also the index of its name in `ContainerSignalTypeText`.
 */
export const ContainerSignalType = { Normal: 0, Update: 1, Reset: 2, Bootstrap: 3, Close: 4 } as const;
export type ContainerSignalType = ValueOf<typeof ContainerSignalType>;
export const ContainerSignalTypCode: readonly number[] = Object.values(ContainerSignalType);
export const ContainerSignalTypeText: readonly string[] = Object.keys(ContainerSignalType);

export const ContainerType = { WEBVIEW: 1, COCOS_RUNTIME: 2 } as const;
export type ContainerType = ValueOf<typeof ContainerType>;

export const ContainerName = {
  courseContainer: 'courseContainer',
  shultContainer: 'shultContainer',
  vrellContainer: 'vrellContainer',
  nobookContainer: 'nobookContainer',
  ggbContainer: 'ggbContainer',
  collage: 'collageContainer',
} as const;
export type ContainerName = ValueOf<typeof ContainerName>;

/** How the in-class manager closes a container. */
export const CloseType = { RESET: 0, DESTROY: 1 } as const;
export type CloseType = ValueOf<typeof CloseType>;

/** Event-bus names between a classroom page and the in-class container manager. */
export const ContainerManagerIpcEvent = {
  RETURN: 'ContainerManagerReturn',
  ENSURE_CLOSE: 'ContainerManagerEnsureClose',
} as const;

/** Phase of a container around a signal. */
export const ContainerPeriod = { beforeSignal: 0, afterSignal: 1 } as const;
export type ContainerPeriod = ValueOf<typeof ContainerPeriod>;
