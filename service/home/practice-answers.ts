/** A child's answers on their way to the service: kept in the page's storage until they have arrived. */
import { ref } from 'vue';
import type { PracticeAnswer } from '../practice';
import { ask } from './service';

const STORED = 'practice-answers';
const RETRY_MS = 3000;

export interface KeptAnswer extends PracticeAnswer {
  uid: string;
}

/** Answers that the service doesn't have yet. */
export const waiting = ref<KeptAnswer[]>(JSON.parse(localStorage.getItem(STORED) ?? '[]'));

/** The uid of the student who is signed in. */
let student = '';
let isSending = false;

function keep(answers: KeptAnswer[]): void {
  waiting.value = answers;
  localStorage.setItem(STORED, JSON.stringify(answers));
}

export function handIn(answer: KeptAnswer): void {
  if (!waiting.value.some(({ uid, tid }) => uid === answer.uid && tid === answer.tid)) {
    keep([...waiting.value, answer]);
  }
  void sendAnswers(answer.uid);
}

/** Sends this student's answers until the service has them all, or until another student signs in. */
export async function sendAnswers(uid: string): Promise<void> {
  student = uid;
  if (isSending) return;
  isSending = true;
  for (let next = nextAnswer(); next; next = nextAnswer()) {
    const { uid: _, ...answer } = next;
    try {
      await ask('practice/answer', answer);
      keep(waiting.value.filter(one => one !== next));
    } catch {
      await new Promise(resolve => setTimeout(resolve, RETRY_MS));
    }
  }
  isSending = false;
}

const nextAnswer = () => waiting.value.find(({ uid }) => uid === student);
