/** What the page of a running class tells the widgets that it shows. A recording has none of it. */
export interface ClassPage {
  courseId?: number | string;
  lessonId?: number | string;
  classId?: number | string;
  myUid?: number | string;
  clientID?: unknown;
  /** Milliseconds from this computer's clock to the service's. */
  timeOffset?: number;
}
export const classPage = globalThis as ClassPage;

/** The class page's own way to the service. */
export type ClassApi = (request: {
  url: string;
  type: 'post';
  data: object;
  success(answer: { errNo?: number }): void;
}) => unknown;
