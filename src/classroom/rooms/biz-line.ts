import { GoClassRoomLog } from '../../base/log/logger';

/** The line of business that a lesson belongs to, from its JSON text. */
export function bizTypeOf(bizLine: string | null | undefined): unknown {
  if (!bizLine) return '';
  try {
    return JSON.parse(bizLine)?.bizType ?? '';
  } catch (error) {
    GoClassRoomLog.error('bizLine parse error', bizLine, error);
    return '';
  }
}
