/**
 * Counts what pages are used for: `tracker` sees what happens on a page, `rules` make records of it, `platform` sends
 * them, and `testing` shows each step to testers. Each page has one instance. It starts by itself if the page names its
 * project in `__bd_zpID`, otherwise when the page calls `config` and `init`.
 */
import { createCore } from '../page/core';
import { NEWER } from '../page/edition';
import { page } from './page-globals';
import { qelStats } from './stats';

const { call: hybrid, postMessageHybrid } = createCore(NEWER);
export const stats = new qelStats({ hybrid, postMessageHybrid });

const { __bd_zpID: zpID, __bd_env: env } = page;
if (zpID) {
  stats.configAuto({ zpID, debug: env === 'development', env });
  stats.init(true);
}

export { statsConsole } from './console';
export type { Fields } from './records';
export { DataType } from './rules/rule';
export type { StatsConfig, StatsEnv, StatsHosts } from './settings';
export type { qelStats };
