/** Fixed values of all the client's folders, which the business layer gets as `CONSTANTS`. */
export { ModuleName } from '../src/base/log/log-categories';
export * from '../src/config';
// This `appConfig` is the record from `runtime.json`. That of `bridge.ts` is an object with methods.
export { RoomWindowOptions as WindowOptions, runtimeConfig as appConfig } from '../src/config';
export * from '../src/vocabulary';
export * from '../src/windows/page-settings';
export { BW_OPTIONS } from '../src/windows/window-controller';
