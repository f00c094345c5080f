import { runtimeConfig } from '../config';
import { LocalCommonData } from './local-common-data';
import { localData } from './local-data';

console.log('isMainProcess commonData require Config setRuntimeConfig');

export const commonData = new LocalCommonData(localData, { runtimeConfig });
