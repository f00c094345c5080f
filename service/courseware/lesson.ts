/** The teacher's signals for a lesson about perimeters: pages are turned, two questions are asked and solved. */
import { type CoursewareName, signalNumber } from './catalogue';
import { type ChoiceQuestion, type DragQuestion, type Opening, rectangle, type Solution } from './questions';

export interface LessonSignal {
  /** Seconds from the start of the lesson. */
  at: number;
  signal: { sig_no: number; data: Record<string, unknown> };
}

export const fenceQuestion: ChoiceQuestion = {
  text: '长 6 米、宽 4 米的花园要围一圈篱笆，篱笆有多长？',
  figure: rectangle(6, 4, '米'),
  options: ['10 米', '20 米', '24 米', '12 米'],
};
export const FENCE_SOLUTION = 1;

export const basketQuestion: DragQuestion = {
  text: '每个小方格的边长是 1 厘米，哪些图形的周长是 12 厘米？',
  baskets: ['周长 12 厘米', '不是 12 厘米'],
  items: [
    rectangle(4, 2),
    rectangle(4, 3),
    rectangle(3, 3),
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

export const pageSignal = (pageIndex: number) => ({
  sig_no: signalNumber('pages', 'Update'),
  data: { page: pageIndex },
});

export const questionSignal = <Question>(name: CoursewareName, data: Opening<Question>) => ({
  sig_no: signalNumber(name, 'Bootstrap'),
  data,
});
export const changeSignal = <Question>(name: CoursewareName, data: Opening<Question>) => ({
  sig_no: signalNumber(name, 'Update'),
  data,
});
export const solutionSignal = (name: CoursewareName, data: Solution) => ({
  sig_no: signalNumber(name, 'Normal'),
  data,
});
export const closeSignal = (name: CoursewareName) => ({ sig_no: signalNumber(name, 'Close'), data: {} });

/** A question's id. A question that is asked again needs an id that it didn't have before. */
export const createQuestionId = () => Math.floor(Date.now() / 1000);

/** The lesson's two questions get the ids `firstId` and `firstId + 1`. */
export function perimeterSignals(firstId: number): LessonSignal[] {
  return [
    { at: 3, signal: pageSignal(1) },
    { at: 15, signal: pageSignal(2) },
    { at: 28, signal: questionSignal('choice', { interactId: firstId, question: fenceQuestion }) },
    { at: 58, signal: solutionSignal('choice', { solution: FENCE_SOLUTION }) },
    { at: 66, signal: closeSignal('choice') },
    { at: 68, signal: pageSignal(3) },
    { at: 84, signal: questionSignal('drag', { interactId: firstId + 1, question: basketQuestion }) },
    { at: 124, signal: solutionSignal('drag', { solution: BASKET_SOLUTION }) },
    { at: 134, signal: closeSignal('drag') },
    { at: 136, signal: pageSignal(4) },
  ];
}
