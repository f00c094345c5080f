/** What an AI class says to a child's answer: the overlay of the room page, and what it shows. */
import type { AiUIInjectMessage } from '../pages/overlays/ai/vocabulary';
import type { Solution } from './courseware/questions';
import { answerOf } from './peers/answers';
import { aiSignals } from './room-facts';

export type Feedback = Pick<AiUIInjectMessage, 'type' | 'params'>;

const CREDIT = 10;
/** The overlays' numbers for the kinds of feedback. */
const RIGHT = 0;
const WRONG = 4;

/** The overlay that tells a child whether the answer is right. Undefined if the question hasn't been answered. */
export function feedbackFor(uid: string, interactId: number): Feedback | undefined {
  const answer = answerOf(uid, interactId);
  const solution = solutionOf(interactId);
  if (!answer || solution === undefined) return undefined;
  if (!isRight(answer.value, solution))
    return { type: 'EnhancedFeedback', params: { type: WRONG, tipsContent: '再想一想，你离答案很近了' } };
  const params = { type: RIGHT, creditClerk: `+${CREDIT}`, tipsContent: `本次学分 +${CREDIT}，继续加油` };
  return { type: 'EnhancedFeedback', params };
}

/** Both values are the index of an option or, for a drag question, the basket of each item. */
const isRight = (value: unknown, solution: Solution['solution']) =>
  Array.isArray(solution)
    ? solution.every((basketIndex, itemIndex) => (value as Record<number, number>)[itemIndex] === basketIndex)
    : value === solution;

/** Finds the solution of a question. The lesson has it in the signal that follows the question's own. */
function solutionOf(interactId: number): Solution['solution'] | undefined {
  const index = aiSignals.findIndex(({ signal }) => signal.data.interactId === interactId);
  return index < 0 ? undefined : (aiSignals[index + 1]?.signal.data as Solution | undefined)?.solution;
}
