/** The teacher's signals for a lesson about perimeters: pages are turned, two questions are asked and solved. */
import { type CoursewareName, signalNumberOf } from './catalogue';
import {
  type ChoiceQuestion,
  createRectangle,
  type DragQuestion,
  type QuestionOpening,
  type Solution,
} from './questions';

export interface LessonSignal {
  /** Seconds from the start of the lesson. */
  at: number;
  signal: { sig_no: number; data: Record<string, unknown> };
}

export const fenceQuestion: ChoiceQuestion = {
  text: '长 6 米、宽 4 米的花园要围一圈篱笆，篱笆有多长？',
  figure: createRectangle(6, 4, '米'),
  options: ['10 米', '20 米', '24 米', '12 米'],
};
export const FENCE_SOLUTION = 1;

export const basketQuestion: DragQuestion = {
  text: '每个小方格的边长是 1 厘米，哪些图形的周长是 12 厘米？',
  baskets: ['周长 12 厘米', '不是 12 厘米'],
  items: [
    createRectangle(4, 2),
    createRectangle(4, 3),
    createRectangle(3, 3),
    {
      corners: [
        [0, 0],
        [1, 0],
        [1, 2],
        [3, 2],
        [3, 3],
        [0, 3],
      ],
      unit: '厘米',
    },
    {
      corners: [
        [0, 0],
        [3, 4],
        [0, 4],
      ],
      unit: '厘米',
    },
  ],
};
export const BASKET_SOLUTION = [0, 1, 0, 0, 0];

export const createPageSignal = (pageIndex: number) => ({
  sig_no: signalNumberOf('pages', 'Update'),
  data: { page: pageIndex },
});

export const createQuestionSignal = <Question>(name: CoursewareName, data: QuestionOpening<Question>) => ({
  sig_no: signalNumberOf(name, 'Bootstrap'),
  data,
});
export const createChangeSignal = <Question>(name: CoursewareName, data: QuestionOpening<Question>) => ({
  sig_no: signalNumberOf(name, 'Update'),
  data,
});
export const createSolutionSignal = (name: CoursewareName, data: Solution) => ({
  sig_no: signalNumberOf(name, 'Normal'),
  data,
});
export const createCloseSignal = (name: CoursewareName) => ({
  sig_no: signalNumberOf(name, 'Close'),
  data: {},
});

/** A question's id. A question that is asked again needs an id that it didn't have before. */
export const createQuestionId = () => Math.floor(Date.now() / 1000);

/** The lesson's two questions get the ids `firstId` and `firstId + 1`. */
export function createPerimeterSignals(firstId: number): LessonSignal[] {
  return [
    { at: 3, signal: createPageSignal(1) },
    { at: 15, signal: createPageSignal(2) },
    { at: 28, signal: createQuestionSignal('choice', { interactId: firstId, question: fenceQuestion }) },
    { at: 58, signal: createSolutionSignal('choice', { solution: FENCE_SOLUTION }) },
    { at: 66, signal: createCloseSignal('choice') },
    { at: 68, signal: createPageSignal(3) },
    { at: 84, signal: createQuestionSignal('drag', { interactId: firstId + 1, question: basketQuestion }) },
    { at: 124, signal: createSolutionSignal('drag', { solution: BASKET_SOLUTION }) },
    { at: 134, signal: createCloseSignal('drag') },
    { at: 136, signal: createPageSignal(4) },
  ];
}
