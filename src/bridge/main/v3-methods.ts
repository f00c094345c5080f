/** The third way to call, for pages of both kinds: one request, one answer. The page gets failures as answers, too. */

import { type OpenDialogRequest, showOpenDialog } from '../../base/files/open-dialog';
import { exerciseBusiness } from '../../home/exercise';
import { serve } from '../../network/serve-channels';
import type { MessageEvent, Messages } from '../../shell/types';
import { prefixed } from '../../vocabulary/contracts/channel';
import { type V3Method, type V3Response, v3Requests } from '../../vocabulary/contracts/first-generation';
import { tableOf } from '../../vocabulary/table';
import { fileReader } from './file-primitives';
import { pageData } from './stored-for-pages';

interface Method {
  /** Returns the response's data, or a `WholeResponse`. */
  run(params: Record<string, unknown>, event: MessageEvent): unknown;
  /** The response's data after a failure. If it is left out, the page's request rejects instead. */
  failureData?: unknown;
}

const methods: Record<V3Method, Method> = {
  getLocalData: { run: ({ key }) => pageData.get(key), failureData: null },
  setLocalData: { run: ({ key, value }) => trueAfter(pageData.set(key, value)), failureData: false },
  delLocalData: { run: ({ key }) => trueAfter(pageData.del(key)), failureData: false },
  useOpenDialog: { run: options => showOpenDialog(options as OpenDialogRequest), failureData: false },
  readFile: {
    run: async ({ filePath, opts }) => {
      const { status, message, content } = await fileReader(filePath as string, opts as object);
      return new WholeResponse(status === 0 ? 0 : -1, message, content);
    },
    failureData: '',
  },
  exerciseBookProgramList: {
    run: (params, { page }) => exerciseBusiness.exerciseBookProgramList(page, params),
  },
  exerciseBookSourceList: {
    run: (params, { page }) => exerciseBusiness.exerciseBookSourceList(page, params),
  },
  exerciseBookOpenCocos: {
    run: (params, { page }) => exerciseBusiness.exerciseBookOpenCocos(page, params),
  },
  exerciseBookChangeTid: {
    run: (params, { page }) => exerciseBusiness.exerciseBookChangeTid(page, params),
  },
  exerciseBookRemoveTid: {
    run: (params, { page }) => exerciseBusiness.exerciseBookRemoveTid(page, params),
  },
  exerciseBookCocosReset: {
    run: (_, { page }) => exerciseBusiness.exerciseBookCocosReset(page, true),
  },
  exerciseBookCloseCocos: {
    run: async () => trueAfter(await exerciseBusiness.exerciseBookCloseCocos()),
  },
  closeAllExerciseBook: {
    run: async () => trueAfter(await exerciseBusiness.closeAllExerciseBook()),
  },
};

class WholeResponse implements V3Response {
  constructor(
    readonly errNo: number,
    readonly errMsg: string,
    readonly data: unknown,
  ) {}
}

const trueAfter = (_: unknown) => true;

export function serveV3(messages: Pick<Messages, 'handle'>): void {
  const names = Object.keys(methods) as V3Method[];
  const handlers = tableOf(
    names,
    name => (event: MessageEvent, params?: Record<string, unknown>) =>
      answer(methods[name], params ?? {}, event),
  );
  serve(messages, v3Requests, prefixed('invoke_v3_', handlers));
}

async function answer(
  method: Method,
  params: Record<string, unknown>,
  event: MessageEvent,
): Promise<V3Response> {
  try {
    const result = await method.run(params, event);
    return result instanceof WholeResponse ? { ...result } : { errNo: 0, errMsg: 'success', data: result };
  } catch (error) {
    if (!('failureData' in method)) throw error;
    return { errNo: -1, errMsg: String(error), data: method.failureData };
  }
}
