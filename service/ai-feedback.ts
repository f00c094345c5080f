/** What an AI class says to a child's answer: the overlay of the room page, and what it shows. */
import type { AiUIInjectMessage } from '../pages/overlays/ai/vocabulary';
import type { Solution } from './courseware/questions';
import { answers } from './peers/answers';
import { aiLesson } from './room-facts';

export type Feedback = Pick<AiUIInjectMessage, 'type' | 'params'>;

const CREDIT = 10;
/** As the overlays number them. */
const RIGHT = 0;
const WRONG = 4;

/** Nothing for a question that hasn't been answered. */
export function feedbackOn(interactId: number): Feedback | undefined {
  const answer = answers.handedIn.findLast(one => one.interactId === interactId);
  const solution = solutionOf(interactId);
  if (!answer || solution === undefined) return undefined;
  if (!isRight(answer.value, solution))
    return { type: 'EnhancedFeedback', params: { type: WRONG, tipsContent: '再想一想，你离答案很近了' } };
  const params = { type: RIGHT, creditClerk: `+${CREDIT}`, tipsContent: `本次学分 +${CREDIT}，继续加油` };
  return { type: 'EnhancedFeedback', params };
}

/** An option, or the basket of each thing. */
const isRight = (value: unknown, solution: Solution['solution']) =>
  Array.isArray(solution)
    ? solution.every((basket, thing) => (value as Record<number, number>)[thing] === basket)
    : value === solution;

/** The lesson shows the solution in the signal after the question. */
function solutionOf(interactId: number): Solution['solution'] | undefined {
  const at = aiLesson.findIndex(({ signal }) => signal.data.interactId === interactId);
  return at < 0 ? undefined : (aiLesson[at + 1]?.signal.data as Solution | undefined)?.solution;
}
