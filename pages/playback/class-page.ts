/**
 * What the page of a running class tells the widgets that it shows: `exam`, `marks`, `update` and `widgets` are lent to
 * pages of the service. A recording has none of it.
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
  /** Seconds. */
  timeToLessonStart?: number;
  /** The exam of this lesson. */
  examId?: string;
  LESSON_STATUS_DATA?: { examInfo: ExamProgress };
  /** Calls back if the student is signed in nowhere else. */
  checkSingleLogin?(whenAllowed: () => void): void;
}
export const classPage = globalThis as ClassPage;

/** How far the student is. Page and exam both write it. */
export interface ExamProgress {
  /** 0 not begun, 1 running, 2 papers are collected. */
  status: number;
  /** 0 begun, 1 handed in, 2 never begun. */
  userStatus: number;
  /** Seconds. */
  startTime: number;
  /** The exam is seen. */
  isShow: boolean;
}

export interface ClassAnswer<Data = unknown> {
  /** 0: all went well. */
  errNo?: number;
  data?: Data;
}

/** A request that reports its outcome by callbacks. */
export interface ToldRequest {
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

/** The class page's own way to the service, which knows the paths behind the names. */
export interface ClassApi {
  (request: ToldRequest): unknown;
  (request: AwaitedRequest): Promise<{ data: ClassAnswer }>;
}

/** Milliseconds until an answer of the class page is given up. */
const ANSWER_LIMIT = 10_000;

/**
 * Resolves with the data of the service's answer. Anything else is a rejection: an error code, a failed request, no
 * answer.
 */
export async function answerOf(
  api: ClassApi,
  request: Pick<ToldRequest, 'url' | 'type' | 'data'> | AwaitedRequest,
): Promise<unknown> {
  const answer = await new Promise<ClassAnswer>((success, error) => {
    setTimeout(error, ANSWER_LIMIT, new Error(`${request.url}: no answer`));
    if ('method' in request) api(request).then(({ data }) => success(data), error);
    else api({ ...request, success, error });
  });
  if (answer?.errNo !== 0) throw new Error(`${request.url}: refused (${answer?.errNo})`);
  return answer.data;
}
