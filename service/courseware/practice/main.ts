/** A game before class: the home page hands it one question after the other, and hears how the child has answered. */
import { createApp, h, reactive } from 'vue';
import type { GameClient } from '../../../src/bridge/page/game-client';
import type { PracticeQuestion } from '../../practice';
import { serveContainer } from '../kit/container';
import '../kit/paper.css';
import PondPage from './PondPage.vue';

declare const EV2Client: GameClient;

/** Where the game's packages lie. */
interface Folders {
  /** What all questions share. */
  bundleUrl: string;
  /** Each question has a folder here. */
  resourceUrl: string;
}

/** What the home page sends with a question. */
interface QuestionPlace {
  tid: number;
  title: string;
  /** From 1. */
  questionNumber: number;
  total: number;
}

const folders: Folders = { bundleUrl: '', resourceUrl: '' };
const state = reactive<{ question?: PracticeQuestion; place?: QuestionPlace; isFinished: boolean }>({
  isFinished: false,
});

const withSlash = (folder: string) => folder.replace(/\/?$/, '/');

/** An action that the home page hasn't answered by then is sent again. */
const RESEND_INTERVAL_MS = 4000;
function callHomePage<Answer>(action: string, params: object = {}): Promise<Answer> {
  return new Promise(resolve => {
    const send = () => EV2Client.invokeMethod.callH5PluginAction(action, params, onAnswer);
    const timer = setInterval(send, RESEND_INTERVAL_MS);
    function onAnswer(answer: unknown) {
      clearInterval(timer);
      resolve(answer as Answer);
    }
    send();
  });
}

function playSound(name: 'right' | 'wrong' | 'home'): void {
  void EV2Client.invokeMethod.startAudio({
    srcName: `${withSlash(folders.bundleUrl)}${name}.wav`,
    audioId: 'game',
  });
}

/** Hands the answer to the home page, which then opens the next question by itself. */
async function sendAnswer(value: number): Promise<void> {
  const { tid } = state.question!;
  const { isLast } = await callHomePage<{ isLast: boolean }>('practiceAnswer', { tid, value });
  if (!isLast) return;
  state.isFinished = true;
  playSound('home');
}

createApp({
  render: () =>
    state.question &&
    state.place &&
    h(PondPage, {
      question: state.question,
      place: state.place,
      isFinished: state.isFinished,
      key: state.question.tid,
      onSound: playSound,
      onAnswer: sendAnswer,
      onLeave: () => callHomePage('practiceLeave'),
    }),
}).mount('#app');

serveContainer({
  open: (_data, startParams) => {
    Object.assign(folders, startParams);
  },
  async change(data) {
    const place = data as unknown as QuestionPlace;
    const response = await fetch(`${withSlash(folders.resourceUrl)}${place.tid}/question.json`);
    Object.assign(state, { place, question: await response.json(), isFinished: false });
  },
  clear: () => Object.assign(state, { question: undefined }),
  onSignal() {},
});
