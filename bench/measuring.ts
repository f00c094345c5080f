/** What several measurements share. */
import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';

export const median = (times: number[]) => times.toSorted((a, b) => a - b)[times.length >> 1]!;

/** The median time of each task. They are measured in turns, so that a busy moment of the computer affects all. */
export async function measureInTurns(
  roundCount: number,
  ...tasks: (() => Promise<number>)[]
): Promise<number[]> {
  const times = tasks.map((): number[] => []);
  for (let round = 0; round < roundCount; round++) {
    for (const [index, task] of tasks.entries()) times[index]!.push(await task());
  }
  return times.map(median);
}

export async function startServer(listener: RequestListener): Promise<{ address: string; close(): void }> {
  const server = createServer(listener).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const close = () => {
    server.closeAllConnections();
    server.close();
  };
  return { address: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, close };
}
