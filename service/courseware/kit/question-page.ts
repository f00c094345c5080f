/** What all question pages have in common: a question comes, is answered once, and may get its solution. */
import { type Component, createApp, h, reactive } from 'vue';
import { type CoursewareName, resourceType } from '../catalogue';
import type { Opening, Solution } from '../questions';
import { AnswerBook, type Sheet } from './answers';
import { type Classroom, serveContainer, tellAnswered } from './container';
import './paper.css';

interface Shown<Question, Value> {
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
  blank: () => Value,
): void {
  const book = new AnswerBook<Value>(name);
  const shown: Shown<Question, Value> = reactive({});
  createApp({
    render: () =>
      shown.sheet &&
      h(component, {
        ...shown,
        isOpen: shown.sheet.progress === 'open' && shown.solution === undefined,
        key: shown.sheet.answerId,
        onChange: () => book.keep(),
        onHandIn: () => handIn(shown.sheet!),
      }),
  }).mount('#app');

  async function handIn(sheet: Sheet<Value>) {
    await book.handIn(sheet);
    tellAnswered(sheet.interactId);
  }

  async function show({ interactId, tid, ...opening }: Opening<Question>, classroom: Classroom) {
    const question = opening.question ?? (await packed<Question>(name, tid, classroom));
    const sheet = await book.open(interactId, classroom, blank());
    Object.assign(shown, { question, sheet, solution: undefined });
  }
  serveContainer({
    open: (data, classroom) => show(data as unknown as Opening<Question>, classroom),
    change: (data, classroom) => show(data as unknown as Opening<Question>, classroom),
    clear: () => Object.assign(shown, { sheet: undefined }),
    hear(data) {
      if ('solution' in data) shown.solution = (data as unknown as Solution).solution;
    },
  });
}

/** Reads a question from its package, which lies in a folder named by its type. */
async function packed<Question>(
  name: CoursewareName,
  tid: number | undefined,
  { interactSourcePath }: Classroom,
): Promise<Question> {
  const answer = await fetch(`${interactSourcePath}${resourceType(name)}/${tid}/question.json`);
  return answer.json();
}
