import { runtimeConfig } from '../config';
import { LocalCommonData } from './local-common-data';
import { localData } from './local-data';

export const commonData = new LocalCommonData(localData, { runtimeConfig });
