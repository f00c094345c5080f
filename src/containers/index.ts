export * from './container-config';
export { ContainerDispatcher } from './container-dispatcher';
export { mergeFEApplicationParams } from './container-helpers';
export { ContainerRegister } from './container-register';
export { ContainerTaskError } from './lent-view';
export type { ClassSignal, SignalConsumeConfig } from './signals';
