/** The log of this page, by module. */
import { installPageLogging, moduleLog } from '../../room/kernel/logger';

export const loggerModules = {
  pages: '[AI] pages',
  enter: '[AI] enter',
  download: '[AI] download',
  roomContainer: '[AI] room-container',
  room: '[AI] room',
  lectureAction: '[AI] lectureAction',
  invokeMethod: '[AI] EV2Client.invokeMethod',
  system: '[AI] EV2Client.system',
  stage: '[AI] stage',
  commonui: '[AI] common-ui',
  h5plugin: '[AI] h5plugin',
} as const;
const PLAIN_MODULES = [
  'request',
  'signal',
  'follow',
  'container',
  'media',
  'player',
  'commonData',
  'action',
  'mixRoomChange',
  'proxyBVManager',
  'createBV',
  'remark',
] as const;

export function stuloggerRegister(): void {
  installPageLogging({
    repository: '',
    modules: [...Object.entries(loggerModules).flat(), ...PLAIN_MODULES],
    level: import.meta.env.DEV ? 0 : 2,
    timeShow: false,
  });
}

export const overlayLog = moduleLog(loggerModules.commonui);
export const pagesLog = moduleLog(loggerModules.pages);
export const methodLog = moduleLog(loggerModules.invokeMethod);
export const viewLog = moduleLog('proxyBVManager');
