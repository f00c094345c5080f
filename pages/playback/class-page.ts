/**
 * Globals and requests of an older class page, which belongs to the service. The components of `exam`, `lesson`,
 * `marks` and `widgets` that it shows find them here. The client's own pages don't set these globals.
 */
export interface ClassPage {
  courseId?: number | string;
  lessonId?: number | string;
  classId?: number | string;
  myUid?: number | string;
  clientID?: unknown;
  /** Milliseconds from this computer's clock to the service's. */
  timeOffset?: number;
  /** Seconds since the epoch. */
  lessonStartTime?: number;
  /** Seconds, counted from the loading of the page. */
  timeToLessonStart?: number;
  /** The exam of this lesson. */
  examId?: string;
  LESSON_STATUS_DATA?: { examInfo: ExamProgress };
  /** Calls back if the student is signed in nowhere else. */
  checkSingleLogin?(onAllowed: () => void): void;
}
export const classPage = globalThis as ClassPage;

/** The state of the lesson's exam. The class page writes it, and the components of `exam` by `updateExamProgress`. */
export interface ExamProgress {
  /** 0 not begun, 1 running, 2 papers are collected. */
  status: number;
  /** 0 begun, 1 handed in, 2 never begun. */
  userStatus: number;
  /** Seconds. */
  startTime: number;
  /** Whether the page shows the exam now. */
  isShow: boolean;
}

/** Does nothing on class pages that keep no record of the exam. */
export function updateExamProgress(change: Partial<ExamProgress>): void {
  Object.assign(classPage.LESSON_STATUS_DATA?.examInfo ?? {}, change);
}

export interface ClassAnswer<Data = unknown> {
  /** 0: all went well. */
  errNo?: number;
  data?: Data;
}

export interface CallbackRequest {
  url: string;
  type?: 'post';
  data: object;
  success(answer: ClassAnswer): void;
  error?(failure: unknown): void;
}
export interface AwaitedRequest {
  method: 'get';
  url: string;
  params: object;
}

/** Sends requests of the class page to the service. Each `url` is a name; the class page knows the path behind it. */
export interface ClassApi {
  (request: CallbackRequest): unknown;
  (request: AwaitedRequest): Promise<{ data: ClassAnswer }>;
}

/**
 * A request without an answer fails after this time. The service may need long for an exam, which a whole class begins
 * and hands in at once.
 */
const ANSWER_LIMIT_MS = 30_000;

/**
 * Resolves with the data of the service's answer. Anything else is a rejection: an error code, a failed request, no
 * answer.
 */
export async function requestData(
  api: ClassApi,
  request: Pick<CallbackRequest, 'url' | 'type' | 'data'> | AwaitedRequest,
): Promise<unknown> {
  const answer = await new Promise<ClassAnswer>((success, error) => {
    setTimeout(error, ANSWER_LIMIT_MS, new Error(`${request.url}: no answer`));
    if ('method' in request) api(request).then(({ data }) => success(data), error);
    else api({ ...request, success, error });
  });
  if (answer?.errNo !== 0) throw new Error(`${request.url}: refused (${answer?.errNo})`);
  return answer.data;
}
