import { accessKeys, endpoints } from './runtime';

/** The service's three origins; the test marker cookie is set on each. */
export const CORE_DOMAIN = endpoints.core;
/** The same as host names; the second is the service's main domain. */
export const CORE_DOMAIN_WITHOUT_PROTOCOL = CORE_DOMAIN.map(origin => new URL(origin).hostname);

export const UPLOAD_FILE_TOKEN = accessKeys.uploadFile;
