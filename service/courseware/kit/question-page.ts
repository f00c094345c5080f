/** What all question pages have in common: a question comes, is answered once, and may get its solution. */
import { type Component, createApp, h, reactive, toRaw } from 'vue';
import type { CoursewareName } from '../catalogue';
import type { Opening, Solution } from '../questions';
import { AnswerBook, type Sheet } from './answers';
import { serveContainer } from './container';
import './paper.css';

interface Shown<Question, Value> {
  question?: Question;
  sheet?: Sheet<Value>;
  solution?: Solution['solution'];
}

/** The component gets `question`, `sheet` and, in the end, `solution`; it says "change" and "handIn". */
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
        key: shown.sheet.answerId,
        onChange: () => book.keep(),
        onHandIn: () => book.handIn(shown.sheet!),
      }),
  }).mount('#app');

  let classroom: Parameters<typeof book.open>[1] = { uid: 0, lessonId: 0 };
  async function show({ interactId, question }: Opening<Question>) {
    const sheet = await book.open(interactId, toRaw(classroom), blank());
    Object.assign(shown, { question, sheet, solution: undefined });
  }
  serveContainer({
    open(data, place) {
      classroom = place;
      return show(data as unknown as Opening<Question>);
    },
    change: data => show(data as unknown as Opening<Question>),
    clear: () => Object.assign(shown, { sheet: undefined }),
    hear(data) {
      if ('solution' in data) shown.solution = (data as unknown as Solution).solution;
    },
  });
}
