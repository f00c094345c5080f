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
interface Place {
  tid: number;
  title: string;
  /** From 1. */
  at: number;
  total: number;
}

const folders: Folders = { bundleUrl: '', resourceUrl: '' };
const shown = reactive<{ question?: PracticeQuestion; place?: Place; isHome: boolean }>({ isHome: false });

const withSlash = (folder: string) => folder.replace(/\/?$/, '/');

/** An action that the home page hasn't answered by then is sent again. Milliseconds. */
const PATIENCE = 4000;
function tellHome<Answer>(action: string, params: object = {}): Promise<Answer> {
  return new Promise(resolve => {
    const say = () => EV2Client.invokeMethod.callH5PluginAction(action, params, hear);
    const timer = setInterval(say, PATIENCE);
    function hear(answer: unknown) {
      clearInterval(timer);
      resolve(answer as Answer);
    }
    say();
  });
}

function play(name: 'right' | 'wrong' | 'home'): void {
  void EV2Client.invokeMethod.startAudio({
    srcName: `${withSlash(folders.bundleUrl)}${name}.wav`,
    audioId: 'game',
  });
}

/** Hands the answer to the home page, which then opens the next question by itself. */
async function answer(value: number): Promise<void> {
  const { tid } = shown.question!;
  const { isLast } = await tellHome<{ isLast: boolean }>('practiceAnswer', { tid, value });
  if (!isLast) return;
  shown.isHome = true;
  play('home');
}

createApp({
  render: () =>
    shown.question &&
    shown.place &&
    h(PondPage, {
      question: shown.question,
      place: shown.place,
      isHome: shown.isHome,
      key: shown.question.tid,
      onSound: play,
      onAnswer: answer,
      onLeave: () => tellHome('practiceLeave'),
    }),
}).mount('#app');

serveContainer({
  open: (_data, start) => {
    Object.assign(folders, start);
  },
  async change(data) {
    const place = data as unknown as Place;
    const response = await fetch(`${withSlash(folders.resourceUrl)}${place.tid}/question.json`);
    Object.assign(shown, { place, question: await response.json(), isHome: false });
  },
  clear: () => Object.assign(shown, { question: undefined }),
  hear() {},
});
