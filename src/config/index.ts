export * from './apis';
export * from './app-config';
export * from './cdn';
export * from './core';
export * from './defaults';
export type { AccessKeys, Endpoints } from './endpoints';
export * from './pages';
export * from './paths';
export * from './room-windows';
export {
  accessKeys,
  endpoints,
  isCoreConfigMode,
  RUNTIME_CONFIG_PATH,
  type RuntimeConfig,
  runtimeConfig,
} from './runtime';
