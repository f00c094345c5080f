/** Tools of all the client's folders, which the business layer gets as `utils`. */
export * from '../src/base/events/event-bus';
export * from '../src/base/events/guard';
export * from '../src/base/files/file-hash';
export * from '../src/base/files/resource-decryption';
export * from '../src/base/tools/attempts';
export * from '../src/base/tools/dates';
export * from '../src/base/tools/environment';
export * from '../src/base/tools/tasks';
export * from '../src/base/tools/type-guards';
export * from '../src/base/tools/urls';
export * from '../src/base/uncalled/file-helper';
export * from '../src/base/uncalled/folder-helper';
export * from '../src/base/uncalled/page-arguments';
export * from '../src/base/uncalled/tasks';
export { getLocalIp } from '../src/monitoring/system/machine';
export {
  encryptFileManagerMethod,
  encryptInvokeMethod,
  encryptLectureMethod,
  encryptMediaDevicesMethod,
} from '../src/vocabulary/first-generation';
export * from '../src/windows/eye-protection';
export * from '../src/windows/mac';
