/** Markers, thresholds and defaults that several subsystems share. */

/** Name of the test marker, as cookie and as query key. */
export const TIPS = '__tips__';
/** Cookie with the student's session. Its value is opaque and stays out of every log. */
export const SESSION_COOKIE = 'RIROVO';
/** A page address that contains it stays as it is: no test marker is added or removed. */
export const BEFORE_REVIEW_KEY = 'commandData';
/** Query key that exempts an address from the request-domain rules, whatever its value. */
export const IGNORE_CLOUD_MATCH = 'pc_ignore_cloud_match';
/** Query key of inspection runs. */
export const XUNJIAN = '__xunjian__';
/** Request header of preview runs. */
export const PREVIEW = 'X-Qel-Ctx-Tavlo-Preview';

/**
 * Header that tells the request chain who made a request. The chain removes it before the request leaves the client.
 */
export const REQUEST_SOURCE_HEADER = 'm-cfbcgwb-qcvvzo-z2rks2';
export const REQUEST_SOURCE_MAIN_PROCESS = 'mainProcess';

/** Free space that the temporary drive needs before a download of unknown size. Megabytes. */
export const MINI_TEMP_DISK_SIZE = 500;

/** Attempts of guarded methods and reachability checks. */
export const MAX_RETRY_COUNTER = 3;

export const ZOZODAD_OPTIMIZE_DEFAULT_CONFIG = { cosCpy: 1, preDownload: 1, classStep: 1 };

/** What pages may report. The two times are in milliseconds. */
export const PERFROMANCE_UPLOAD_CONFIG = {
  pr: 1,
  hl: 1,
  vi: 1,
  detetime: 30000,
  sign: 1,
  bwbv: 0,
  bwbvtime: 60000,
};
