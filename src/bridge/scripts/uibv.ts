/** A view that lies over the room and shows something of its own, such as a reward. */
import { port } from '../../shell/page';
import { TargetType } from '../../vocabulary/channels';
import { EV2Client } from '../page/room/ev2-client';
import { mountHostObject } from '../page/room/mount';
import { PageData } from '../page/room/page-data';

void mountHostObject('uibv', () => {
  const client = new EV2Client(port, new PageData(port), TargetType.BV);
  Object.assign(globalThis, { EV2Client: client, __LOGGER_NAME__: '' });
});
