/** What all question pages have in common: a question comes, is answered once, and may get its solution. */
import { type Component, createApp, h, reactive } from 'vue';
import { type CoursewareName, packedQuestionTypeOf } from '../catalogue';
import type { QuestionOpening, Solution } from '../questions';
import { AnswerBook, type Sheet } from './answers';
import { type Classroom, notifyAnswerReceived, serveContainer } from './container';
import './paper.css';

interface PageState<Question, Value> {
  question?: Question;
  sheet?: Sheet<Value>;
  solution?: Solution['solution'];
}

/**
 * Shows a container's questions in `component`. Its properties are `question`, `sheet`, `isOpen` (whether the question
 * can still be answered) and, once the teacher has shown it, `solution`. It emits "change" and "handIn".
 */
export function serveQuestions<Question, Value>(
  name: CoursewareName,
  component: Component,
  createEmptyValue: () => Value,
): void {
  const book = new AnswerBook<Value>(name);
  const state: PageState<Question, Value> = reactive({});
  createApp({
    render: () =>
      state.sheet &&
      h(component, {
        ...state,
        isOpen: state.sheet.progress === 'open' && state.solution === undefined,
        key: state.sheet.answerId,
        onChange: () => book.save(),
        onHandIn: () => handIn(state.sheet!),
      }),
  }).mount('#app');

  async function handIn(sheet: Sheet<Value>) {
    await book.handIn(sheet);
    notifyAnswerReceived(sheet.interactId);
  }

  async function show({ interactId, tid, ...opening }: QuestionOpening<Question>, classroom: Classroom) {
    const question = opening.question ?? (await fetchPackedQuestion<Question>(name, tid, classroom));
    const sheet = await book.open(interactId, classroom, createEmptyValue());
    Object.assign(state, { question, sheet, solution: undefined });
  }
  serveContainer({
    open: (data, classroom) => show(data as unknown as QuestionOpening<Question>, classroom),
    change: (data, classroom) => show(data as unknown as QuestionOpening<Question>, classroom),
    clear: () => Object.assign(state, { sheet: undefined }),
    onSignal(data) {
      if ('solution' in data) state.solution = (data as unknown as Solution).solution;
    },
  });
}

/** Reads a question from its package, which lies in a folder named by its type. */
async function fetchPackedQuestion<Question>(
  name: CoursewareName,
  tid: number | undefined,
  { interactSourcePath }: Classroom,
): Promise<Question> {
  const response = await fetch(`${interactSourcePath}${packedQuestionTypeOf(name)}/${tid}/question.json`);
  return response.json();
}
