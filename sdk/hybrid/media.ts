/** Sounds, films and exercises. */
import { page } from '../native/page';
import { type Data, type Handler, HybridStatus } from '../native/reply';
import {
  type ActionRequest,
  actionWithData,
  actionWithOutcomes,
  actionWithReply,
  check,
  type DataWith,
  fixedAction,
  requireData,
  send,
  sendChecked,
} from './action';
import { createHybridCallback } from './transport';

export const startRecord = actionWithData('TKEvaluatingRecordStart');
export const endRecord = actionWithData('TKEvaluatingRecordEnd');
export const pauseAudioQel = fixedAction('QelPausePlayAudio');
export const stopAudioQel = fixedAction('QelStopPlayAudio');

// biome-ignore lint/suspicious/noExplicitAny: every action has its own reply
type Reply = any;

/** A handler for several replies. `onReply` returns whether more may come; the last one deletes the page global. */
function createRepeatedHandler(onReply: (reply: Reply, name?: string) => boolean): Handler {
  let expectsMoreReplies = false;
  const handler: Handler = (reply, name) => {
    expectsMoreReplies = onReply(reply, name);
  };
  handler.remove = name => {
    if (!expectsMoreReplies) delete page[name];
  };
  return handler;
}

/** Plays a sound. `handler` gets each reply: after the codes 1 and 2 others follow, 3 and 4 are the last. */
export function playAudioQel(data?: Data, handler?: Handler): void {
  let expectsMoreReplies = false;
  const replyHandler = createRepeatedHandler(reply => {
    console.log('playAudioQel', reply);
    const code = Number.parseInt(reply?.code, 10) || 0;
    if (code < 1 || code > 4) return expectsMoreReplies;
    expectsMoreReplies = code <= 2;
    handler?.(reply);
    return expectsMoreReplies;
  });
  send('QelPlayAudio', data, replyHandler);
}

export interface AudioRequest {
  data: DataWith<'srcName'>;
  /** Called when the sound begins. */
  success?: Handler;
  error?: Handler;
  /** Called when the sound has ended. */
  complete?: Handler;
  notFound?: Handler;
  /** Called when another sound has interrupted this one. */
  interrupt?: Handler;
}

/** The page's sounds that play now, each by the name of the page global that gets its replies. */
const playingNames: string[] = [];

export function playAudio(request: AudioRequest): void {
  const { data, success, error, complete, notFound, interrupt } = request ?? {};
  const handlers = new Map([
    [HybridStatus.COMPLETE, complete],
    [HybridStatus.ERROR, error],
    [HybridStatus.NOT_FOUND, notFound],
    [HybridStatus.SUCCESS, success],
    [HybridStatus.INTERRUPT, interrupt],
  ] as const);
  const replyHandler = createRepeatedHandler((reply, name) => {
    const expectsMoreReplies = followSound(reply?.code, name);
    const handler = handlers.get(reply?.code);
    if (typeof handler === 'function') handler(reply);
    return expectsMoreReplies;
  });
  const needsReply = [success, complete, error].some(handler => typeof handler === 'function');
  const requireSound = check(
    fields => typeof fields?.srcName === 'string' && fields.srcName.trim(),
    'srcName is undefined',
  );
  sendChecked('playAudio', [requireSound], data, needsReply ? replyHandler : undefined);
}

/** Returns whether more replies may come for a sound. A sound that begins interrupts the one before it. */
function followSound(code: number | undefined, name = ''): boolean {
  if (code === HybridStatus.SUCCESS) {
    playingNames.push(name);
    return true;
  }
  if (code === HybridStatus.INTERRUPT && playingNames.length > 0) {
    const [interruptedName] = playingNames.splice(Math.max(playingNames.length - 2, 0), 1);
    delete page[interruptedName!];
    return true;
  }
  playingNames.length = 0;
  return false;
}

export function stopAudio(request?: Partial<ActionRequest>): void {
  const { data, success, notFound } = request ?? {};
  sendChecked('closeWebAudio', [], data?.srcName ? data : {}, createHybridCallback(success, notFound));
}

const PLAYERS: Readonly<Record<string, string>> = {
  hint: 'playVideoHint',
  live: 'playLiveVideo',
  pure: 'playPureVideo',
};
export const playVideo = (data: Data) =>
  sendChecked(PLAYERS[String(data?.type)] ?? 'playVideo', [requireData('param is undefined!', false)], data);

export const exerciseFinish = actionWithOutcomes('webExerciseFinish');
export const liveCourseAnswerResult = actionWithReply('liveCourseAnswerResult');
export const submitTestSuccess = actionWithData('submitTestSuccess');
