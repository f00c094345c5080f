import { answeredCalls, callsByHand, silentCalls } from './calls.js';

const client = window.DacetClient;
const table = document.querySelector('#calls');
const WAIT = 8000;

/** Resolves with the first event of that name; one that never comes is the answer `undefined`. */
function nextEvent(name) {
  return new Promise(resolve => {
    const end = payload => {
      clearTimeout(limit);
      client.removeEventListener(name, end);
      resolve(payload);
    };
    const limit = setTimeout(end, WAIT);
    client.addEventListener(name, end);
  });
}

async function call([method, args, answerName]) {
  const row = showCall(method, args);
  const answer = answerName && nextEvent(answerName);
  const started = performance.now();
  client.invokeMethod(method, ...args);
  if (!answerName) return finish(row, 'sent', '已发送');
  const value = await answer;
  const time = `${Math.round(performance.now() - started)} ms`;
  const text = JSON.stringify(value) ?? '没有回复';
  return finish(
    row,
    value === undefined ? 'silent' : 'answered',
    `${answerName} (${time}) ${text.slice(0, 300)}`,
  );
}

function showCall(method, args) {
  const row = table.insertRow();
  for (const text of [method, JSON.stringify(args).slice(0, 120), '…']) row.insertCell().textContent = text;
  return row;
}

function finish(row, state, text) {
  row.dataset.state = state;
  row.lastChild.textContent = text;
  return state;
}

async function callAll() {
  table.replaceChildren();
  const { path } =
    (client.invokeMethod('GetAppDataTempDirectory'), await nextEvent('RetAppDataTempDirectory'));
  const states = [];
  for (const one of [...answeredCalls(path), ...silentCalls]) states.push(await call(one));
  const silent = states.filter(state => state === 'silent').length;
  document.querySelector('#summary').textContent = `${states.length} 次调用，${silent} 次没有回复`;
  return { calls: states.length, silent };
}

for (const one of callsByHand) {
  const button = document.createElement('button');
  button.textContent = one[0];
  button.className = 'operate-item';
  button.onclick = () => call(one);
  document.querySelector('header').after(button);
}
document.querySelector('#all').onclick = callAll;
window.callAll = callAll;
