import { accessKeys, endpoints, runtimeConfig } from './runtime';

/** The service's three origins, the second is its main one. The test marker cookie is set on each. */
export const CORE_DOMAIN = endpoints.core;

export const CORE_DOMAIN_WITHOUT_PROTOCOL = CORE_DOMAIN.map(origin => origin.replace(/^https?:\/\//, ''));

export const UPLOAD_FILE_TOKEN = accessKeys.uploadFile;
export const AI_DECRYPTO_KEY = accessKeys.aiPackages;

/** Decides which updates this client runs. */
export const UPDATE_TRUST = { key: accessKeys.updates, appVersionCode: runtimeConfig.appVersionCode };
