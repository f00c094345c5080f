import { type Ref, ref } from 'vue';
import { ask } from './service';

interface Answer<T> {
  data: Ref<T | undefined>;
  /** Why there is nothing newer; "" when all is well. */
  fault: Ref<string>;
  load(): Promise<void>;
}

const answers = new Map<string, Answer<unknown>>();

/** What the service has answered stays until something newer comes, while the student looks around or is offline. */
export function useAnswer<T>(path: string): Answer<T> {
  const known = answers.get(path) as Answer<T> | undefined;
  const answer = known ?? makeAnswer<T>(path);
  answers.set(path, answer as Answer<unknown>);
  void answer.load();
  return answer;
}

/** The next student begins with nothing. */
export const forgetAnswers = () => answers.clear();

function makeAnswer<T>(path: string): Answer<T> {
  const data = ref() as Ref<T | undefined>;
  const fault = ref('');
  return {
    data,
    fault,
    async load() {
      try {
        data.value = await ask<T>(path);
        fault.value = '';
      } catch (error) {
        fault.value = (error as Error).message;
      }
    },
  };
}
