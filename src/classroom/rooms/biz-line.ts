import { GoClassRoomLog } from '../../base/log/logger';
import { parsed } from '../../vocabulary/parsed';

/** The line of business that a lesson belongs to, from its JSON text. */
export function bizTypeOf(bizLine: string | null | undefined): unknown {
  if (!bizLine) return '';
  const line = parsed<{ bizType?: unknown } | null>(bizLine, null, error =>
    GoClassRoomLog.error('bizLine parse error', bizLine, error),
  );
  return line?.bizType ?? '';
}
