export { Container, ContainerTaskError, type StartParams } from './container';
export * from './container-config';
export { ContainerDispatcher, type ContainerHooks, type DispatcherOptions } from './container-dispatcher';
export {
  type DispatchHook,
  executeHook,
  getTracePoint,
  mergeFEApplicationParams,
  parseContainerConfig,
} from './container-helpers';
export { ContainerRegister } from './container-register';
export type { ClassSignal, SignalConsumeConfig } from './signals';
