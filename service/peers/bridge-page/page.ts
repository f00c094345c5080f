/** Calls everything that a page of the home window can ask, and shows what comes back. */
import type { DacetClientApi } from '../../../src/bridge/page/api';
import {
  answeredCalls,
  type CallExample,
  callsByHand,
  silentCalls,
} from '../../../src/vocabulary/contracts/first-generation-calls';
import { otherCalls } from './other-calls';

const { DacetClient: client } = globalThis as unknown as { DacetClient: DacetClientApi };
const table = document.querySelector<HTMLTableElement>('#calls')!;
const NO_ANSWER = '没有回复';

const timeout = () => new Promise(resolve => setTimeout(resolve, 8000, NO_ANSWER));

function nextEvent<Payload>(name: string): Promise<Payload> {
  return new Promise(resolve => {
    const listener = (payload: Payload) => {
      client.removeEventListener(name, listener);
      resolve(payload);
    };
    client.addEventListener(name, listener);
  });
}

/** Resolves with "answered", "silent" or, where no answer is awaited, "sent". */
async function call(label: string, args: readonly unknown[], run: () => Promise<unknown> | undefined) {
  const row = table.insertRow();
  for (const text of [label, JSON.stringify(args).slice(0, 120), '…']) row.insertCell().textContent = text;
  const startTime = performance.now();
  const answer = run();
  const value = answer ? await Promise.race([answer, timeout()]) : undefined;
  const time = answer ? `${Math.round(performance.now() - startTime)} ms ` : '已发送';
  row.lastElementChild!.textContent = time + (answer ? `${JSON.stringify(value)}`.slice(0, 300) : '');
  const state = answer ? (value === NO_ANSWER ? 'silent' : 'answered') : 'sent';
  row.dataset.state = state;
  return state;
}

const callMethod = ([method, args, answerName]: CallExample) =>
  call(method, args, () => {
    const answer = answerName && nextEvent(answerName);
    client.invokeMethod(method, ...args);
    return answer || undefined;
  });

async function callAll() {
  table.replaceChildren();
  const folder = nextEvent<{ path: string }>('RetAppDataTempDirectory');
  client.invokeMethod('GetAppDataTempDirectory');
  const { path } = await folder;

  const states: string[] = [];
  for (const example of answeredCalls(path, client.openContextBridge)) states.push(await callMethod(example));
  for (const [label, run] of otherCalls(client, path)) states.push(await call(label, [], run));
  for (const example of silentCalls) states.push(await callMethod(example));
  const silent = states.filter(state => state === 'silent').length;
  document.querySelector('#summary')!.textContent = `${states.length} 次调用，${silent} 次没有回复`;
  return { calls: states.length, silent };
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
