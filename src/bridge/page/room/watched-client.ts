import { MARK_POINT_TYPE_ENUM } from '../../../vocabulary/monitoring';
import type { DacetClient } from '../dacet-client';
import type { EV2Client } from './ev2-client';

/** The older host object, read-only. Reports the first use of each member, so that unused ones can be removed. */
export function createWatchedClient(
  target: DacetClient,
  reportedMembers: Record<string, 1>,
  { invokeMethod }: Pick<EV2Client, 'invokeMethod'>,
): DacetClient {
  return new Proxy(target, {
    get(members, name) {
      console.log('[dacet get: parentbv]', name);
      if (typeof name === 'string' && !reportedMembers[name]) {
        reportedMembers[name] = 1;
        void invokeMethod.markPoint(MARK_POINT_TYPE_ENUM.APM, {
          bus_dacet_action_name: name,
          type: 'parentbv',
        });
      }
      return Reflect.get(members, name);
    },
    set(_members, name, value) {
      console.log('[dacet set: parentbv]', name, value);
      return false;
    },
  });
}
