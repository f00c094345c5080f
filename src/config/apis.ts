import { accessKeys, endpoints } from './runtime';

/** What the main process calls over HTTP. A path alone is joined with `appHost` of the configuration. */
export const apis = {
  DREM: endpoints.mainApi,
  CLOUD: endpoints.configuration,
  CRASH: `${endpoints.upload}/uploader/v1/crash`,
  APM: `${endpoints.apm}/apm/points`,
  BATCH: `${endpoints.logCollector}/api/frontend/log/batch`,
  LOG_METRIC: `${endpoints.mainApi}/logmetric/log/batch?logType=tuvo_interroom&authKey=${accessKeys.collector}`,
  ULMO_LCS: `${endpoints.testCollector}/ulmo-interact/api/intermessage`,
  ULMO_LCS_DEV: `${endpoints.testCollectorDev}/ulmo-interact/api/intermessage`,
  LCS_MARK_UPLOAD_SERVER: `${endpoints.media}/kalvor/v2/scs`,

  CHECK_UPDATE: '/oskalui/switch/upgrade',
  UPDATE_REPORT: '/oskalui/switch/reported',
  CHECK_HOT_UPDATE: '/oskalui/switch/hotupdate',
  UPLOAD_PIC: '/stuinclass/na/interact/uploadpic',
  UPLOAD_FILE: '/icourse/openoraltest/uploadfile',
  UPLOAD_MARK_PIC: '/elearning/student/upload',
  oskulApi: '/oskalui/switch/match',
  GOCLASS_PRE: '/liveme/student/classroom/pre',
  GOAICLASS_PRE: '/classme/student/aiclassroom/videoInfo',

  vantorApi: `${endpoints.strategy}/vantor/object/get`,
  cdnRetry: `${endpoints.configuration}/dremconf/cloud/alternativedomain`,
  blockApi: `${endpoints.tools}/dnskeeper/query`,
  blockApiDev: `${endpoints.toolsTest}/dnskeeper/query`,
  getCosToken: `${endpoints.logService}/tuvolog/record/pass`,
  uploadLogFile: `${endpoints.logService}/tuvolog/record/file`,
  CHECK_NETWORK_SITES: endpoints.reachability,
} as const;
