/** How long a teacher's signal takes until the courseware has it. */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { WebSocketServer } from 'ws';
import type { DrivenClient } from '../driver/client';
import { startStandIn } from '../scripts/stand-in';
import { sourceTypes } from '../service/courseware/catalogue';
import {
  basketQuestion,
  createPageSignal,
  createQuestionSignal,
  createSolutionSignal,
  fenceQuestion,
} from '../service/courseware/lesson';
import { classServer } from '../service/peers/class';
import { openClient } from './client';
import { median } from './measuring';

/** The time of two frames at 60 a second. A child doesn't notice less. */
export const LIMIT_MS = 33;

const SIGNAL_COUNT = 60;

const getTime = () => performance.timeOrigin + performance.now();

export async function measureSignalDelay() {
  const folder = mkdtempSync(join(tmpdir(), 'bench-lesson-'));
  const service = await startStandIn(join(folder, 'runtime.json'));
  const client = openClient(folder);
  try {
    const questionPageId = await openLesson(client);
    const room = await findClassRoom(client);
    const signalMs = await measureArrival(client, questionPageId, () =>
      room.send(createSolutionSignal('choice', { solution: 1 }), 'NORMAL'),
    );
    const bareSocketMs = await measureBareSocket(client, questionPageId);
    return { signalMs, bareSocketMs };
  } finally {
    await client.quit();
    await service.close();
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  }
}

export async function findClassRoom(client: DrivenClient) {
  const { url } = await client.findPage('/student/mix-room-live/room', 30_000);
  return classServer.getRoom(new URL(url).searchParams.get('liveRoomId')!);
}

/** Opens a lesson with three pieces of courseware. Returns the page of the question. */
export async function openLesson(client: DrivenClient): Promise<number> {
  const { id } = await client.findPage('/student/home');
  await client.type(id, '[name=tel]', '13800138006');
  await client.type(id, '[name=code]', '2468');
  await client.click(id, 'form .button');
  await client.click(id, 'li.open[data-kind=live] .button');
  const room = await findClassRoom(client);
  await client.findPage(`/${sourceTypes.pages}_`, 30_000);
  room.stop();
  room.send(createPageSignal(1));
  room.send(createQuestionSignal('drag', { interactId: 1, question: basketQuestion }));
  room.send(createQuestionSignal('choice', { interactId: 2, question: fenceQuestion }));
  await client.findPage(`/${sourceTypes.drag}_`, 30_000);
  const questionPage = await client.findPage(`/${sourceTypes.choice}_`, 30_000);
  await client.until(questionPage.id, `document.querySelector('label') !== null`);
  await client.run(
    questionPage.id,
    `globalThis.arrivalTimes = []; globalThis.noteArrival = () => arrivalTimes.push(performance.timeOrigin + performance.now());
const receive = receiveSignal; globalThis.receiveSignal = signals => { noteArrival(); receive(signals); }; true`,
  );
  return questionPage.id;
}

/** The median time until the page's script hears what was sent. Milliseconds. */
async function measureArrival(client: DrivenClient, pageId: number, send: () => void): Promise<number> {
  await client.run(pageId, 'arrivalTimes.length = 0');
  const sendTimes: number[] = [];
  for (let count = 0; count < SIGNAL_COUNT; count++) {
    sendTimes.push(getTime());
    send();
    await delay(50);
  }
  await client.until(pageId, `arrivalTimes.length >= ${SIGNAL_COUNT}`);
  const arrivalTimes = await client.run(pageId, 'arrivalTimes');
  return median(
    (arrivalTimes as number[]).slice(0, SIGNAL_COUNT).map((time, index) => time - sendTimes[index]!),
  );
}

async function measureBareSocket(client: DrivenClient, pageId: number): Promise<number> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  await new Promise(resolve => server.once('listening', resolve));
  const { port } = server.address() as { port: number };
  const whenConnected = new Promise(resolve => server.once('connection', resolve));
  await client.run(pageId, `new WebSocket('ws://127.0.0.1:${port}').onmessage = noteArrival; true`);
  await whenConnected;
  try {
    return await measureArrival(client, pageId, () => {
      for (const socket of server.clients) socket.send('{}');
    });
  } finally {
    for (const socket of server.clients) socket.terminate();
    server.close();
  }
}
