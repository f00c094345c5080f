/** Signals of a class, on their way from the teacher to the page of a student in the classroom. */
import { waitFor } from '../../driver/client';
import { SIGNAL } from '../../service/class/lessons';
import { classServer } from '../../service/peers/class';
import { CLASSROOM, type Context } from './context';

/** Finds the page of the classroom that is open, and the same class on the class server. */
export async function findClass({ client }: Context) {
  const { id, url } = await client.findPage(CLASSROOM, 30_000);
  return { id, room: classServer.getRoom(new URL(url).searchParams.get('liveRoomId')!) };
}

/** Sends a chat message from the teacher. Resolves with the time until the student's page shows it. */
async function sendChat(context: Context, text: string, limitMs?: number): Promise<string> {
  const { client } = context;
  const { id, room } = await findClass(context);
  const startTime = performance.now();
  room.send({ sig_no: SIGNAL.chat, data: { name: '林老师', text } }, 'NORMAL');
  await client.until(id, `document.body.innerText.includes('${text}')`, limitMs);
  return `${Math.round(performance.now() - startTime)} ms`;
}

/** Waits until the student is connected, and not twice. */
export const untilConnectedOnce = () =>
  waitFor('one line for one student', 20_000, async () => classServer.studentCount === 1);

export async function cutConnection(context: Context) {
  await untilConnectedOnce();
  const firstDelayText = await sendChat(context, '大家能听到吗？');
  classServer.drop();
  return `${firstDelayText}; after the cut ${await sendChat(context, '现在又能听到了。')}`;
}

/** The client has to find out by itself that its line is dead. */
export async function changeNetwork(context: Context) {
  await untilConnectedOnce();
  context.service.changeNetwork();
  classServer.freeze();
  const delayText = await sendChat(context, '换了网络也能听到吗？', 30_000);
  await context.photograph('another-network');
  await untilConnectedOnce();
  return `heard after ${delayText}`;
}
