export const defaultPrivileges = {
  standard: true,
  secure: true,
  bypassCSP: true,
  corsEnabled: true,
  supportFetchAPI: true,
  allowServiceWorkers: true,
};

/** The scheme that serves container files, and the endings whose absence it doesn't report. */
export const qelliveprotocol = 'qelliveprotocol';
export const qelliveprotocolIgnoreExt = ['.js.map', '.cjs.map', '.woff2'] as const;

/** The client's own URL schemes, in the order of their registration. */
export const PC_SCHEMES = [
  { scheme: 'vedozeroz', privileges: defaultPrivileges },
  { scheme: 'preloadcached', privileges: defaultPrivileges },
  { scheme: 'qelwasm', privileges: defaultPrivileges },
  { scheme: 'brask', privileges: { standard: true, secure: true, bypassCSP: true, corsEnabled: true } },
  { scheme: qelliveprotocol, privileges: { ...defaultPrivileges, folderOrigins: true } },
];
