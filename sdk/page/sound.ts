import { type Data, type Handler, HybridStatus } from '../native/reply';
import type { Core } from './core';
import type { Edition } from './edition';
import { type Answer, outcomeOf } from './result';

export interface SoundRequest {
  data?: Data & Partial<typeof DEFAULTS> & { srcName?: string };
  /** Called when the sound begins. */
  success?: Handler;
  /** Called in every other case, also before `notFound`. */
  error?: Handler;
  /** Called when the sound has ended. */
  complete?: Handler;
  /** Called if the sound, or the action itself, isn't known to the app. */
  notFound?: Handler;
  /** Called when another sound has interrupted this one. */
  interrupt?: Handler;
}

const DEFAULTS = { playStatus: 1, url: '', loop: 0, interrupt: 1 };

/** Plays a sound. The app reports each change of its state, so the handlers may be called many times. */
export const createSound =
  (edition: Edition, { postMessageHybrid }: Core) =>
  ({ data, success, error, complete, notFound, interrupt }: SoundRequest): void => {
    const { srcName, ...options } = { ...DEFAULTS, ...data };
    const handlers = new Map<number, Handler | undefined>([
      [HybridStatus.SUCCESS, success],
      [HybridStatus.COMPLETE, complete],
      [HybridStatus.INTERRUPT, interrupt],
    ]);
    const onReply: Handler = (answer: Answer) => {
      const value = edition.keepsSoundData ? answer?.data : outcomeOf(answer).value;
      const code = value?.code;
      const handler = handlers.has(code) ? handlers.get(code) : error;
      handler?.(value);
      if ((edition.keepsSoundData ? answer?.code : code) === HybridStatus.NOT_FOUND) notFound?.(value);
    };
    onReply.remove = () => {};
    postMessageHybrid(
      'core_audioDisplay',
      srcName === undefined ? options : { ...options, url: srcName },
      onReply,
    );
  };
