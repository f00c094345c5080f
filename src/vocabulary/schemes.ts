/** What the browser grants to pages and files of a URL scheme. */
export interface SchemePrivileges {
  standard?: boolean;
  secure?: boolean;
  bypassCSP?: boolean;
  corsEnabled?: boolean;
  supportFetchAPI?: boolean;
  allowServiceWorkers?: boolean;
}

export const defaultPrivileges: Readonly<SchemePrivileges> = {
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
export const PC_SCHEMES: readonly { scheme: string; privileges: Readonly<SchemePrivileges> }[] = [
  { scheme: 'vedozeroz', privileges: defaultPrivileges },
  { scheme: 'preloadcached', privileges: defaultPrivileges },
  { scheme: 'qelwasm', privileges: defaultPrivileges },
  { scheme: 'brask', privileges: { standard: true, secure: true, bypassCSP: true, corsEnabled: true } },
  { scheme: qelliveprotocol, privileges: defaultPrivileges },
];
