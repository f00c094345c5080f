import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { TracingLog } from '../../base/log/logger';
import { APP_USER_LOCAL_DATA_PATH } from '../../config';
import { desktop } from '../../shell';

const DURATION_MS = 30_000;
/** A recording takes hundreds of megabytes: the next one replaces it. */
const TRACE_PATH = join(APP_USER_LOCAL_DATA_PATH, 'content_trace.json');

/** Records all that the browser engine tells of its work. Fails while another recording is under way. */
export async function recordTrace(durationMs = DURATION_MS): Promise<void> {
  await desktop.startTracing(['*']);
  TracingLog.info('Tracing started');
  await delay(durationMs);
  TracingLog.info(`追踪数据记录到： ${await desktop.stopTracing(TRACE_PATH)}`);
}
