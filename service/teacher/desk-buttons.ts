/** What a teacher can do at the press of a button. */
import type { TeacherAction } from '../class/class-peer';
import type { Faults } from '../class/faults';
import { nextRoom, type OnAir, SIGNAL } from '../class/lessons';
import { aiOverlaySignals, overlaySignals } from '../class/overlay-signals';
import {
  askQuestion,
  BASKET_SOLUTION,
  basketQuestion,
  close,
  FENCE_SOLUTION,
  fenceQuestion,
  newId,
  showSolution,
  turnTo,
} from '../courseware/lesson';

export interface DeskButton {
  label: string;
  getAction: () => TeacherAction;
}

const send = (label: string, signal: () => { sig_no: number; data: object }): DeskButton => ({
  label,
  getAction: () => ({ send: signal() as TeacherAction['send'] }),
});

export const teaching: Record<string, DeskButton[]> = {
  课件: [0, 1, 2, 3, 4].map(page => send(`第 ${page + 1} 页`, () => turnTo(page))),
  选择题: [
    send('出题', () => askQuestion('choice', { interactId: newId(), question: fenceQuestion })),
    send('公布答案', () => showSolution('choice', { solution: FENCE_SOLUTION })),
    send('收起', () => close('choice')),
  ],
  拖一拖: [
    send('出题', () => askQuestion('drag', { interactId: newId(), question: basketQuestion })),
    send('公布答案', () => showSolution('drag', { solution: BASKET_SOLUTION })),
    send('收起', () => close('drag')),
  ],
  课堂: [
    send('每人一颗星', () => ({ sig_no: SIGNAL.praise, data: { stars: 1 } })),
    send('可以举手', () => ({ sig_no: SIGNAL.handsUp, data: { on: true } })),
    send('放下手', () => ({ sig_no: SIGNAL.handsUp, data: { on: false } })),
    send('换到何老师的教室', () => nextRoom(location.origin)),
  ],
  画面: Object.entries(overlaySignals).map(([label, data]) =>
    send(label, () => ({ sig_no: SIGNAL.overlay, data })),
  ),
  'AI 课画面': Object.entries(aiOverlaySignals).map(([label, data]) =>
    send(label, () => ({ sig_no: SIGNAL.aiOverlay, data })),
  ),
  整节课: [
    { label: '开始上课', getAction: () => ({ play: 'perimeter' }) },
    { label: '十倍速度', getAction: () => ({ play: 'perimeter', speed: 10 }) },
    { label: '停下', getAction: () => ({ stop: true }) },
  ],
};

export const chatAction = (text: string): TeacherAction => ({
  channel: 'NORMAL',
  send: { sig_no: SIGNAL.chat, data: { name: '林老师', text } },
});

export const onAirAction = (data: OnAir): TeacherAction => ({
  channel: 'NORMAL',
  send: { sig_no: SIGNAL.onAir, data: { ...data } },
});

export const accidents: DeskButton[] = [
  { label: '断开所有连接', getAction: () => ({ drop: true }) },
  { label: '连接僵死', getAction: () => ({ freeze: true }) },
  { label: '换到另一个机房', getAction: () => ({ move: true }) },
  { label: '要求重新连接', getAction: () => ({ trouble: true }) },
];

/** The switches, each with what the fault is set to when it's on. */
export const faults: { label: string; on: Partial<Faults> }[] = [
  { label: '不回答', on: { silent: true } },
  { label: '晚两秒', on: { late: 2000 } },
  { label: '推送抢先', on: { overtaken: 800 } },
  { label: '都来两遍', on: { twice: true } },
  { label: '次序颠倒', on: { shuffled: true } },
  { label: '夹着乱码', on: { littered: true } },
  { label: '不主动推送', on: { unpushed: true } },
  { label: '只推不答', on: { unaware: true } },
  { label: '下一帧只到一半', on: { half: true } },
  { label: '只通 HTTP', on: { socketless: true } },
  { label: '拒绝签名', on: { refused: true } },
  { label: 'HTTP 出错', on: { http: 'error' } },
  { label: 'HTTP 不答', on: { http: 'silent' } },
  { label: 'HTTP 拒绝', on: { http: 'refusal' } },
  { label: 'HTTP 乱答', on: { http: 'nonsense' } },
];
