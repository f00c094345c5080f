import { type Ref, ref } from 'vue';
import { request } from './service';

interface Answer<T> {
  data: Ref<T | undefined>;
  /** Why the last attempt to load the data failed; "" if it succeeded. */
  fault: Ref<string>;
  load(): Promise<void>;
}

const answers = new Map<string, Answer<unknown>>();

/**
 * The service's answer at `path`, loaded anew at each call. Until then, or without a network, the last answer stays:
 * pages that the student comes back to aren't empty.
 */
export function useAnswer<T>(path: string): Answer<T> {
  const cachedAnswer = answers.get(path) as Answer<T> | undefined;
  const answer = cachedAnswer ?? createAnswer<T>(path);
  answers.set(path, answer as Answer<unknown>);
  void answer.load();
  return answer;
}

/** For a sign-out: the next student must not see these answers. */
export const forgetAnswers = () => answers.clear();

function createAnswer<T>(path: string): Answer<T> {
  const data = ref() as Ref<T | undefined>;
  const fault = ref('');
  return {
    data,
    fault,
    async load() {
      try {
        data.value = await request<T>(path);
        fault.value = '';
      } catch (error) {
        fault.value = (error as Error).message;
      }
    },
  };
}
