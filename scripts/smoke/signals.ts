/** The class's line, from the teacher to the page of a student who sits in class. */
import { waitFor } from '../../driver/client';
import { SIGNAL } from '../../service/class/lessons';
import { classServer, peer as teacher } from '../../service/peers/class';
import type { Road } from './road';

export async function loseLine({ client }: Road) {
  const { id } = await client.page('/student/room/class');
  await waitFor('the connection of the class', 20_000, async () => classServer.students === 1);
  const { liveRoomId: room } = classServer.state.rooms[0]!;
  const say = async (text: string) => {
    const said = performance.now();
    const send = { sig_no: SIGNAL.chat, data: { name: '林老师', text } };
    teacher.act({ room, channel: 'NORMAL', send });
    await client.until(id, `document.body.innerText.includes('${text}')`);
    return `${Math.round(performance.now() - said)} ms`;
  };
  const whole = await say('大家能听到吗？');
  teacher.act({ drop: true });
  return `${whole}; after the cut ${await say('现在又能听到了。')}`;
}
