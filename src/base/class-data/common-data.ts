import { runtimeConfig } from '../../config';
import { localData } from '../store/local-data';
import { LocalCommonData } from './local-common-data';

console.log('isMainProcess commonData require Config setRuntimeConfig');

export const commonData = new LocalCommonData(localData, { runtimeConfig });
