/** Calls everything that a classroom's page can ask, and shows each answer beside what the contract says. */
import { JSBridage } from '../../../sdk/page-bridge';
import type { EV2Client } from '../../../src/bridge/page/api';
import { differenceOf, textOf } from './expected';
import { type Call, createRoomCalls } from './room-calls';

const client = JSBridage.apiV2 as EV2Client;
const table = document.querySelector('table')!;
const ANSWER_LIMIT_MS = 15_000;

async function awaitAnswer(run: () => unknown): Promise<unknown> {
  const whenTimedOut = new Promise((_, reject) => setTimeout(reject, ANSWER_LIMIT_MS, new Error('没有回复')));
  try {
    return await Promise.race([run(), whenTimedOut]);
  } catch (error) {
    return `失败：${error}`;
  }
}

async function checkCall({ name, run, expected }: Call): Promise<string | undefined> {
  const row = table.insertRow();
  for (const text of [name, textOf(expected), '…']) row.insertCell().textContent = text.slice(0, 500);
  const answer = await awaitAnswer(run);
  const difference = differenceOf(expected, answer);
  row.lastElementChild!.textContent = textOf(answer).slice(0, 500);
  row.dataset.state = difference ? 'silent' : 'answered';
  row.scrollIntoView({ block: 'nearest' });
  return (
    difference &&
    `${name}: ${difference}\n  expected ${textOf(expected)}\n  got ${textOf(answer)}`.slice(0, 1500)
  );
}

/** Makes all calls. Returns how the answers differ from the contract. */
async function callAll(): Promise<{ calls: number; differences: string[] }> {
  table.replaceChildren();
  const { data } = await client.invokeMethod.getAppDataTempDirectory();
  // A classroom opens maximised, but the calls expect a window of normal size. `isMax` is false while the window is
  // maximised, and `max` then restores it.
  if (!(await client.invokeMethod.isMax()).isMax) await client.invokeMethod.max();
  const calls = createRoomCalls(client, data!.path.replace(/[\\/]$/, ''));
  const differences: string[] = [];
  for (const roomCall of calls) {
    const difference = await checkCall(roomCall);
    if (difference) differences.push(difference);
  }
  document.querySelector('#summary')!.textContent = `${calls.length} 次调用，${differences.length} 次不符`;
  return { calls: calls.length, differences };
}

Object.assign(globalThis, { callAll });
document.querySelector<HTMLButtonElement>('#all')!.onclick = () => void callAll();
