import { GoClassRoomLog } from '../../base/log/logger';
import { parseJson } from '../../vocabulary/parse-json';

/** The line of business that a lesson belongs to, from its JSON text. */
export function bizTypeOf(bizLine: string | null | undefined): unknown {
  if (!bizLine) return '';
  const line = parseJson<{ bizType?: unknown } | null>(bizLine, null, error =>
    GoClassRoomLog.error('bizLine parse error', bizLine, error),
  );
  return line?.bizType ?? '';
}
