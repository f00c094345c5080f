/** Calls everything that a page of the home window can ask, and shows what comes back. */
import type { DacetClientApi } from '../../../src/bridge/page/api';
import {
  answeredCalls,
  type CallExample,
  callsByHand,
  silentCalls,
} from '../../../src/vocabulary/contracts/first-generation-calls';
import { createDirectCalls } from './direct-calls';

const { DacetClient: client } = globalThis as unknown as { DacetClient: DacetClientApi };
const table = document.querySelector<HTMLTableElement>('#calls')!;
const NO_ANSWER = '没有回复';

const waitForTimeout = () => new Promise(resolve => setTimeout(resolve, 8000, NO_ANSWER));

function waitForEvent<Payload>(name: string): Promise<Payload> {
  return new Promise(resolve => {
    const listener = (payload: Payload) => {
      client.removeEventListener(name, listener);
      resolve(payload);
    };
    client.addEventListener(name, listener);
  });
}

/** Resolves with "answered", "silent" or, where no answer is awaited, "sent". */
async function callAndShow(label: string, args: readonly unknown[], run: () => Promise<unknown> | undefined) {
  const row = table.insertRow();
  for (const text of [label, JSON.stringify(args).slice(0, 120), '…']) row.insertCell().textContent = text;
  const startTime = performance.now();
  const pendingAnswer = run();
  const answer = pendingAnswer ? await Promise.race([pendingAnswer, waitForTimeout()]) : undefined;
  const timeText = pendingAnswer ? `${Math.round(performance.now() - startTime)} ms ` : '已发送';
  row.lastElementChild!.textContent =
    timeText + (pendingAnswer ? `${JSON.stringify(answer)}`.slice(0, 300) : '');
  const state = pendingAnswer ? (answer === NO_ANSWER ? 'silent' : 'answered') : 'sent';
  row.dataset.state = state;
  return state;
}

const callMethod = ([method, args, answerName]: CallExample) =>
  callAndShow(method, args, () => {
    const pendingAnswer = answerName && waitForEvent(answerName);
    client.invokeMethod(method, ...args);
    return pendingAnswer || undefined;
  });

async function callAll() {
  table.replaceChildren();
  const pendingFolder = waitForEvent<{ path: string }>('RetAppDataTempDirectory');
  client.invokeMethod('GetAppDataTempDirectory');
  const { path: folder } = await pendingFolder;

  const states: string[] = [];
  for (const example of answeredCalls(folder, client.openContextBridge))
    states.push(await callMethod(example));
  for (const [label, run] of createDirectCalls(client, folder))
    states.push(await callAndShow(label, [], run));
  for (const example of silentCalls) states.push(await callMethod(example));
  const silentCount = states.filter(state => state === 'silent').length;
  document.querySelector('#summary')!.textContent = `${states.length} 次调用，${silentCount} 次没有回复`;
  return { calls: states.length, silent: silentCount };
}

for (const example of callsByHand) {
  const button = Object.assign(document.createElement('button'), {
    textContent: example[0],
    onclick: () => callMethod(example),
  });
  document.querySelector('nav')!.append(button);
}
document.querySelector<HTMLButtonElement>('#all')!.onclick = () => void callAll();
Object.assign(globalThis, { callAll });
