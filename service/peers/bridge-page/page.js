import { answeredCalls, callsByHand, otherCalls, silentCalls } from './calls.js';

const client = window.DacetClient;
const table = document.querySelector('#calls');
const NOTHING = '没有回复';

const giveUp = () => new Promise(resolve => setTimeout(resolve, 8000, NOTHING));

function nextEvent(name) {
  return new Promise(resolve => {
    const listener = payload => {
      client.removeEventListener(name, listener);
      resolve(payload);
    };
    client.addEventListener(name, listener);
  });
}

/** Resolves with "answered", "silent" or, where no answer is awaited, "sent". */
async function call(label, args, run) {
  const row = table.insertRow();
  for (const text of [label, JSON.stringify(args).slice(0, 120), '…']) row.insertCell().textContent = text;
  const started = performance.now();
  const answer = run();
  const value = answer ? await Promise.race([answer, giveUp()]) : undefined;
  const time = answer ? `${Math.round(performance.now() - started)} ms ` : '已发送';
  row.lastChild.textContent = time + (answer ? `${JSON.stringify(value)}`.slice(0, 300) : '');
  row.dataset.state = answer ? (value === NOTHING ? 'silent' : 'answered') : 'sent';
  return row.dataset.state;
}

const callMethod = ([method, args, answerName]) =>
  call(method, args, () => {
    const answer = answerName && nextEvent(answerName);
    client.invokeMethod(method, ...args);
    return answer;
  });

async function callAll() {
  table.replaceChildren();
  const folder = nextEvent('RetAppDataTempDirectory');
  client.invokeMethod('GetAppDataTempDirectory');
  const { path } = await folder;

  const states = [];
  for (const one of answeredCalls(path, client.openContextBridge)) states.push(await callMethod(one));
  for (const [label, run] of otherCalls(client, path)) states.push(await call(label, [], run));
  for (const one of silentCalls) states.push(await callMethod(one));
  const silent = states.filter(state => state === 'silent').length;
  document.querySelector('#summary').textContent = `${states.length} 次调用，${silent} 次没有回复`;
  return { calls: states.length, silent };
}

for (const one of callsByHand) {
  const button = Object.assign(document.createElement('button'), {
    textContent: one[0],
    onclick: () => callMethod(one),
  });
  document.querySelector('nav').append(button);
}
document.querySelector('#all').onclick = callAll;
window.callAll = callAll;
