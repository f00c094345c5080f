import JSON5 from 'json5';

/** The call that the form describes. */
export interface Action {
  clientName: 'DacetClient' | 'Ev2Client';
  method: string;
  /** What is asked for: a method of the client, an event, or a member of the object that `method` names. */
  name: string;
  params: string;
  wantsAnswer: boolean;
  /** The answer comes as the event `prefix + name`. */
  prefix: string;
}

export const METHODS: Readonly<Record<Action['clientName'], readonly string[]>> = {
  DacetClient: [
    'invokeMethod',
    'invokeMethodV2',
    'addEventListener',
    'removeEventListener',
    'localData',
    'FileManager',
    'MediaDevices',
    'LectureDownloadManager',
    'BeforeClassBvManager',
  ],
  Ev2Client: ['addEventListener', 'removeEventListener'],
};

// biome-ignore lint/suspicious/noExplicitAny: any method of any object
type Anything = any;
type Show = (result: string) => void;

/** Calls the client as the form says, and shows each answer in place of the last one. */
export function runAction(action: Action, show: Show, scope: object = globalThis): void {
  try {
    const client = (scope as Record<string, Anything>)[action.clientName];
    const { method } = action;
    const showValue = (value: unknown) => show(JSON.stringify(value));
    if (method.startsWith('invokeMethod')) invoke(client, action, show, showValue);
    else if (method.endsWith('EventListener')) client[method](action.name, showValue);
    else callMember(client[method], action, show, showValue);
  } catch (error) {
    console.log('error', error);
  }
}

function invoke(
  client: Anything,
  { method, name, params, wantsAnswer, prefix }: Action,
  show: Show,
  showValue: (value: unknown) => void,
): void {
  const hasAnswerEvent = wantsAnswer && prefix;
  // The listener is added before the call, because some answers come at once.
  if (hasAnswerEvent) client.addEventListener(prefix + name, showValue);
  else show(`action: ${name} 没有回调函数或回调前缀，不返回结果`);
  client[method](name, params);
}

function callMember(
  owner: Anything,
  { name, params, wantsAnswer }: Action,
  show: Show,
  showValue: (value: unknown) => void,
): void {
  if (typeof owner[name] !== 'function') {
    show(String(owner[name] ?? ''));
    return;
  }
  try {
    const callArguments = params.trim() ? [JSON5.parse(params)] : [];
    if (wantsAnswer) owner[name](callArguments[0], showValue);
    else showValue(owner[name](...callArguments));
  } catch (error) {
    console.log('error ---->', error);
  }
}
