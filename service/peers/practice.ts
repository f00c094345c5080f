/** Practice before class: the list, the packages of a practice, and the student's answers. */
import { PRACTICE_GAME } from '../courseware/catalogue';
import { publishPackage, readBuiltFiles } from '../courseware/lesson-packages';
import { type PracticeAnswer, practicePlans } from '../practice';
import type { Peer, ServiceRequest } from '../server';
import { createToneFile } from '../wav';
import { forStudent } from './home';

const GAME_ENGINE_TYPE = 352;
const BUNDLE_TYPE = 20;
const QUESTION_TYPE = 2;

/** What the game plays, as notes of a small bell. */
const SOUNDS = {
  'right.wav': [659, 784, 1047],
  'wrong.wav': [311, 262],
  'home.wav': [523, 659, 784, 1047, 784, 1047],
};

/** By student and practice: the first choice for each question. */
export const practiceAnswers = new Map<string, Map<number, number>>();

function getOrCreateAnswers(uid: string, practiceId: string): Map<number, number> {
  const key = `${uid} ${practiceId}`;
  // The practice "p3" is done already, for every student.
  const presetAnswers =
    practiceId === 'p3' ? practicePlans[2]!.questions.map(({ tid, right }) => [tid, right] as const) : [];
  const answers = practiceAnswers.get(key) ?? new Map(presetAnswers);
  practiceAnswers.set(key, answers);
  return answers;
}

const listPractices = (uid: string) =>
  practicePlans.map(({ questions, ...practice }) => ({
    ...practice,
    questionCount: questions.length,
    answerCount: getOrCreateAnswers(uid, practice.id).size,
  }));

/** The game, and for each question its own package beside the sounds that all share. */
async function publishPackages(uid: string, { origin }: ServiceRequest, practiceId: string) {
  const plan = practicePlans.find(practice => practice.id === practiceId)!;
  const sounds = Object.entries(SOUNDS).map(([name, pitches]) => [
    name,
    Buffer.from(createToneFile(pitches.map(hertz => ({ hertz, seconds: 0.14 })))),
  ]);
  const bundle = await publishPackage(origin, 'practice-sounds', BUNDLE_TYPE, Object.fromEntries(sounds));
  return {
    programs: [await publishPackage(origin, PRACTICE_GAME, GAME_ENGINE_TYPE, readBuiltFiles(PRACTICE_GAME))],
    questions: await Promise.all(
      plan.questions.map(async question => {
        const { tid } = question;
        const files = { 'question.json': JSON.stringify(question) };
        return {
          tid,
          source: { ...(await publishPackage(origin, `practice-${tid}`, QUESTION_TYPE, files)), tid },
          bundle,
        };
      }),
    ),
    answeredTids: [...getOrCreateAnswers(uid, practiceId).keys()],
  };
}

function takeAnswer(uid: string, request: ServiceRequest): void {
  const { practiceId, tid, value } = request.json<PracticeAnswer>();
  const answers = getOrCreateAnswers(uid, practiceId);
  if (!answers.has(tid)) answers.set(tid, value);
}

export const peer: Peer = {
  name: 'practice',
  routes: [
    { method: 'GET', path: '/student/api/practice', answer: forStudent(listPractices) },
    {
      method: 'GET',
      path: /^\/student\/api\/practice\/(p\d)$/,
      answer: (request, match) => forStudent(uid => publishPackages(uid, request, match![1]!))(request),
    },
    { method: 'POST', path: '/student/api/practice/answer', answer: forStudent(takeAnswer) },
  ],
};
