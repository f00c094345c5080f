/**
 * The page's side of a container: the client drives the page by hooks, each of which the page acknowledges, and hands
 * it the signals of the lesson.
 */
import { ignoreStrayClicks } from '../../../pages/kit/stray-clicks';
import { liveCourseAnswerResult } from '../../../sdk/hybrid';
import { type HostV2, JSBridage } from '../../../sdk/page-bridge';

type Data = Record<string, unknown>;

export const getHost = (): HostV2['invokeMethod'] => JSBridage.apiV2!.invokeMethod;

/** Tells the room's page that the answer to a question has arrived. */
export const notifyAnswerReceived = (interactId: number) => liveCourseAnswerResult({ interactId });

/** The student and the lesson: part of the parameters with which every container starts. */
export interface Classroom {
  uid: string | number;
  lessonId: string | number;
  /** Address of the folder that holds the packages of questions, by kind and number. */
  interactSourcePath: string;
}

export interface CoursewarePage {
  /** The page is opened, by a signal or with the lesson. */
  open(data: Data, classroom: Classroom): unknown;
  /** The teacher changes what the page shows. */
  change(data: Data, classroom: Classroom): unknown;
  /** The page has to look as before its first signal. */
  clear(): unknown;
  onSignal(data: Data): void;
}

interface Signal {
  data?: Data;
}

export function serveContainer(page: CoursewarePage): void {
  ignoreStrayClicks();
  /** What the page was started with. Changes don't say again who the student is. */
  let startParams: Partial<Classroom> = {};
  const hooks: Record<string, (params: Signal & Classroom) => unknown> = {
    BOOTSTRAP(params) {
      startParams = params;
      return page.open(params.data ?? {}, params);
    },
    UPDATE: params => page.change(params.data ?? {}, { ...startParams, ...params }),
    RESET: () => page.clear(),
  };
  const deliverSignals = (signals: Signal[]) => {
    for (const { data = {} } of signals) page.onSignal(data);
  };
  Object.assign(globalThis, {
    __CONTAINER_SDK__: {
      async triggerHook(hookName: string, params: Signal & Classroom) {
        await hooks[hookName]?.(params);
        getHost().hookFinished({ hookName });
      },
    },
    receiveSignal: deliverSignals,
    signalRecover(signals: Signal[]) {
      deliverSignals(signals);
      getHost().recoverFinished();
    },
  });
  getHost().hookFinished({ hookName: 'LOAD' });
}
