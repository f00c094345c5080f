/** How the main process's requests to content networks went, counted by the fallback and sent with reports. */
export const cdnStats = {
  totalRequest: 0,
  mainRequestTotal: 0,
  mainSuccessRequests: 0,
  mainFailRequests: 0,
  fallbackTotal: 0,
  fallbackSuccess: 0,
  fallbackFailure: 0,
  totalCached: 0,
  totalFailure: 0,
};

/** A host with one of these marks is a backup domain. */
export const backupDomainReg = /-[123]\./;

/** Time limit of one probe, in milliseconds. */
export const timeout = 5000;
