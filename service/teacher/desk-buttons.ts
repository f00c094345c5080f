/** What a teacher can do at the press of a button. */
import type { TeacherAction } from '../class/class-peer';
import type { Faults } from '../class/faults';
import { createNextRoomSignal, type OnAir, SIGNAL } from '../class/lessons';
import { aiOverlaySignals, overlaySignals } from '../class/overlay-signals';
import {
  BASKET_SOLUTION,
  basketQuestion,
  createCloseSignal,
  createPageSignal,
  createQuestionId,
  createQuestionSignal,
  createSolutionSignal,
  FENCE_SOLUTION,
  fenceQuestion,
} from '../courseware/lesson';

export interface DeskButton {
  label: string;
  getAction: () => TeacherAction;
}

const createSignalButton = (
  label: string,
  createSignal: () => { sig_no: number; data: object },
): DeskButton => ({
  label,
  getAction: () => ({ send: createSignal() as TeacherAction['send'] }),
});

export const teachingButtons: Record<string, DeskButton[]> = {
  课件: [0, 1, 2, 3, 4].map(pageIndex =>
    createSignalButton(`第 ${pageIndex + 1} 页`, () => createPageSignal(pageIndex)),
  ),
  选择题: [
    createSignalButton('出题', () =>
      createQuestionSignal('choice', { interactId: createQuestionId(), question: fenceQuestion }),
    ),
    createSignalButton('公布答案', () => createSolutionSignal('choice', { solution: FENCE_SOLUTION })),
    createSignalButton('收起', () => createCloseSignal('choice')),
  ],
  拖一拖: [
    createSignalButton('出题', () =>
      createQuestionSignal('drag', { interactId: createQuestionId(), question: basketQuestion }),
    ),
    createSignalButton('公布答案', () => createSolutionSignal('drag', { solution: BASKET_SOLUTION })),
    createSignalButton('收起', () => createCloseSignal('drag')),
  ],
  课堂: [
    createSignalButton('每人一颗星', () => ({ sig_no: SIGNAL.praise, data: { stars: 1 } })),
    createSignalButton('可以举手', () => ({ sig_no: SIGNAL.handsUp, data: { on: true } })),
    createSignalButton('放下手', () => ({ sig_no: SIGNAL.handsUp, data: { on: false } })),
    createSignalButton('换到何老师的教室', () => createNextRoomSignal(location.origin)),
  ],
  画面: Object.entries(overlaySignals).map(([label, data]) =>
    createSignalButton(label, () => ({ sig_no: SIGNAL.overlay, data })),
  ),
  'AI 课画面': Object.entries(aiOverlaySignals).map(([label, data]) =>
    createSignalButton(label, () => ({ sig_no: SIGNAL.aiOverlay, data })),
  ),
  整节课: [
    { label: '开始上课', getAction: () => ({ play: 'perimeter' }) },
    { label: '十倍速度', getAction: () => ({ play: 'perimeter', speed: 10 }) },
    { label: '停下', getAction: () => ({ stop: true }) },
  ],
};

export const createChatAction = (text: string): TeacherAction => ({
  channel: 'NORMAL',
  send: { sig_no: SIGNAL.chat, data: { name: '林老师', text } },
});

export const createOnAirAction = (data: OnAir): TeacherAction => ({
  channel: 'NORMAL',
  send: { sig_no: SIGNAL.onAir, data: { ...data } },
});

export const accidentButtons: DeskButton[] = [
  { label: '断开所有连接', getAction: () => ({ drop: true }) },
  { label: '连接僵死', getAction: () => ({ freeze: true }) },
  { label: '换到另一个机房', getAction: () => ({ move: true }) },
  { label: '要求重新连接', getAction: () => ({ trouble: true }) },
];

/** The switches. Each sets its `faults` while it's on. */
export const faultSwitches: { label: string; faults: Partial<Faults> }[] = [
  { label: '不回答', faults: { ignoresRequests: true } },
  { label: '晚两秒', faults: { delayMs: 2000 } },
  { label: '推送抢先', faults: { pullDelayMs: 800 } },
  { label: '都来两遍', faults: { sendsTwice: true } },
  { label: '次序颠倒', faults: { reordersSignals: true } },
  { label: '夹着乱码', faults: { addsStrayEntries: true } },
  { label: '不主动推送', faults: { withholdsPushes: true } },
  { label: '只推不答', faults: { hidesSignalsFromPulls: true } },
  { label: '下一帧只到一半', faults: { truncatesNextFrame: true } },
  { label: '只通 HTTP', faults: { opensNoSocket: true } },
  { label: '拒绝签名', faults: { refusesSignatures: true } },
  { label: 'HTTP 出错', faults: { http: 'error' } },
  { label: 'HTTP 不答', faults: { http: 'silent' } },
  { label: 'HTTP 拒绝', faults: { http: 'refusal' } },
  { label: 'HTTP 乱答', faults: { http: 'nonsense' } },
];
