/**
 * A lesson page as courseware packages bring it: driven by hooks, fed with signals. `container-signal.json` gives a number
 * to each type of signal; `ContainerSignalType` names the types. Signal 24001 opens the page.
 *
 * Two arguments of its address make it misbehave: `silent` names hooks that it never acknowledges, `twice` makes it
 * acknowledge every hook twice.
 */
const behaviour = new URLSearchParams(location.search);
const silentHooks = (behaviour.get('silent') ?? '').split(',');
const questions = [
  [1, 2],
  [3, 4],
  [2, 5],
];
const elementOf = id => document.getElementById(id);

function showQuestion(number) {
  const [top, bottom] = questions[number % questions.length];
  elementOf('question').textContent = `涂色部分是 ${top}/${bottom} 吗？`;
  elementOf('pie').style.setProperty('--share', `${(100 * top) / bottom}%`);
  elementOf('hint').textContent = '';
}

const hooks = {
  BOOTSTRAP(params) {
    elementOf('lesson').textContent = params.lessonName ?? '分数与图形';
    showQuestion(0);
  },
  UPDATE(params) {
    showQuestion(Number(params.data?.question ?? 0));
  },
  RESET() {
    elementOf('question').textContent = '等待老师开始';
  },
};

globalThis.__CONTAINER_SDK__ = {
  triggerHook(name, params) {
    hooks[name]?.(params);
    report(name);
  },
};

globalThis.receiveSignal = signals => {
  elementOf('hint').textContent = signals.map(({ data }) => data?.text ?? '').join(' ');
};

// Containers under test have this function as a global, and no other host object.
const { hookFinished } = globalThis.EV2Client?.invokeMethod ?? globalThis;

function report(hookName) {
  if (silentHooks.includes(hookName)) return;
  hookFinished({ hookName });
  if (behaviour.has('twice')) hookFinished({ hookName });
}

report('LOAD');
