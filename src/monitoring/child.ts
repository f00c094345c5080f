/**
 * Asks the system-information library, in a thread of its own: the library runs programs and reads files while the
 * caller stands still, for seconds on some computers.
 */
import { parentPort } from 'node:worker_threads';
import * as library from 'systeminformation';
import type { LibraryAnswer, LibraryQuestion } from './system-library';

const QUERIES = {
  system: library.system,
  graphics: library.graphics,
  cpu: library.cpu,
  diskLayout: library.diskLayout,
  networkInterfaces: library.networkInterfaces,
};
export type LibraryQueries = typeof QUERIES;

async function answer({ id, query }: LibraryQuestion): Promise<LibraryAnswer> {
  try {
    return { id, value: await QUERIES[query]() };
  } catch (error) {
    return { id, error: String(error) };
  }
}

parentPort?.on('message', async (question: LibraryQuestion) => {
  parentPort?.postMessage(await answer(question));
});
