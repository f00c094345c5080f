/** Globals that the service's code expects on this page. The page itself imports what it needs. */
import { VERSION_CODE } from './config';
import { USER_INFO } from './lobby-store';
import { GLOBAL_BUS } from './page-bus';

Object.assign(globalThis, { GLOBAL_BUS, USER_INFO, VERSION_CODE });
