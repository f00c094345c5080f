/** Takes the children's answers to questions of a lesson. An answer that comes again counts once. */
import type { Peer } from '../server';
import { findSignedInStudent } from './home';

export interface HandedInAnswer {
  /** The student who was signed in. */
  uid?: string;
  answerId: string;
  interactId: number;
  value: unknown;
}

export const answers = {
  handedIn: [] as HandedInAnswer[],
  /** "down": answers 503; "silent": takes the answer and never says so. */
  fault: undefined as 'down' | 'silent' | undefined,
};

export const peer: Peer = {
  name: 'answers',
  routes: [
    {
      method: 'POST',
      path: '/liveme/student/interact/answer',
      async answer(request) {
        if (answers.fault === 'down') return { status: 503 };
        const { answerId, interactId, value } = await request.form();
        addAnswer({
          uid: findSignedInStudent(request)?.uid,
          answerId: String(answerId),
          interactId: Number(interactId),
          value: JSON.parse(String(value)),
        });
        return answers.fault === 'silent' ? { hang: true } : { body: { errNo: 0 } };
      },
    },
    {
      method: 'GET',
      path: '/liveme/teacher/interact/answers',
      answer: () => ({ body: { errNo: 0, data: answers.handedIn } }),
    },
  ],
  control(change) {
    Object.assign(answers, change);
  },
};

/** What this student has answered. */
export const answerOf = (uid: string, interactId: number): HandedInAnswer | undefined =>
  answers.handedIn.findLast(answer => answer.uid === uid && answer.interactId === interactId);

function addAnswer(answer: HandedInAnswer): void {
  if (!answers.handedIn.some(({ answerId }) => answerId === answer.answerId)) answers.handedIn.push(answer);
}
