import { expect, test } from 'vitest';
import type { ClassSignal } from '../vocabulary';
import { _getREPLAYRulesV2, handleIgnoreSignal } from './ignore-rules';
import { SignalFilter } from './signal-filter';

const createFilter = (operated: string[] = [], states: object[] = []) => {
  const notices: string[] = [];
  const storedFacts = { readOperatedIds: () => operated, readAnswerStates: () => states };
  return { filter: new SignalFilter(storedFacts, text => notices.push(text)), notices };
};

test.each<[string, Partial<ClassSignal>, boolean]>([
  ['this lesson', { lesson_id: '123' }, true],
  ['another lesson', { lesson_id: 124 }, false],
  ['another lesson in the first address that is set', { to_lessonid: 124, lessonId: 123 }, false],
  ['this lesson after empty addresses', { to_lessonid: 0, lessonId: '', lesson_id: 123 }, true],
  ['no lesson', {}, false],
  ['this room among others', { isnm: 1, to_roomids: [5, 6] }, true],
  ['other rooms', { isnm: 1, to_roomids: [5], lesson_id: 123 }, false],
  ['rooms without a list of them', { isnm: 1, lesson_id: 123 }, false],
])('a signal for %s (%j) passes the filter: %s', (_whom, address, passes) => {
  const roomIds = { configLessonId: 123, configLiveRoomId: '6' };
  expect(createFilter().filter._filterLessonId(roomIds, [{ sig_no: 1, ...address }])).toHaveLength(
    passes ? 1 : 0,
  );
});

test('repeated signals are dropped, except recovered ones', () => {
  const { filter } = createFilter();
  const fullSignal = { sig_no: 1, sig_uid: 'a', time_produce: 5, trace_id: 't' };
  const partialSignal = { sig_no: 1, sig_uid: 'a' };
  // Recovered signals always pass, and a later copy of one isn't taken for a repetition.
  expect(filter._LCSDataFilter([fullSignal], { from: 'recovery' })).toHaveLength(1);
  expect(filter._LCSDataFilter([fullSignal, fullSignal, partialSignal, partialSignal], {})).toEqual([
    fullSignal,
    partialSignal,
    partialSignal,
  ]);
  expect(filter._LCSDataFilter([fullSignal], {})).toEqual([]);

  const [signalWithId, signalWithoutId] = [{ sig_no: 1, msg_id: 7 }, { sig_no: 2 }];
  expect(filter._filterMsgId([signalWithId, signalWithId, signalWithoutId, signalWithoutId])).toEqual([
    signalWithId,
    signalWithoutId,
    signalWithoutId,
  ]);
  filter._stop();
  filter._bootstrap({});
  expect(filter._filterMsgId([signalWithId])).toEqual([]);
  expect(filter._filterMsgId([signalWithId, signalWithId], true)).toEqual([signalWithId]);
  expect(filter._LCSDataFilter([fullSignal], {})).toHaveLength(1);

  const [oldSignal, recentSignal] = [
    { ...fullSignal, sig_v: 0 as const },
    { ...fullSignal, sig_v: 1 as const },
  ];
  expect(filter._filterMsgIdV2([oldSignal, oldSignal, recentSignal, recentSignal])).toEqual([
    oldSignal,
    oldSignal,
    recentSignal,
  ]);
  filter._stop();
  expect(filter._filterMsgIdV2([recentSignal])).toEqual([]);
});

test('signals that the page has handled itself are left out, except in an AI class', () => {
  const { filter } = createFilter(['12', '77']);
  const signals = () => [{ sig_no: 1, sig_id: 77 }, { sig_no: 1, sig_id: 78 }, { sig_no: 1 }];
  expect(filter._filterOperatedSignal(signals())).toEqual([
    { sig_no: 1, sig_id: 78, packId: 78 },
    { sig_no: 1 },
  ]);
  filter._bootstrap({ isAI: true });
  expect(filter._filterOperatedSignal(signals())).toHaveLength(3);
});

test('an interaction that is only for live classes is left out, and the student is told why', () => {
  const { filter, notices } = createFilter(
    [],
    [
      { interactId: 1, excludeInPlayback: 1, interactType: '红包' },
      { interactId: 2, excludeInPlayback: 1 },
      { interactId: 3, excludeInPlayback: 0 },
    ],
  );
  const signals = [1, 2, 3, 4].map(interactId => ({ sig_no: 1, data: { interactId } }));
  expect(filter._filterMsgIdByInteractId(signals)).toEqual(signals.slice(2));
  expect(notices).toEqual(['回放暂不支持红包哦\n请在直播中参与', '回放暂不支持当前互动哦\n请在直播中参与']);
});

test.each<[string, Record<string, unknown>, ClassSignal, boolean]>([
  ['a number', { '120': {} }, { sig_no: '120' }, true],
  ['the end of a range', { '100-110': {} }, { sig_no: 110 }, true],
  ['a range that ends before the number', { '100-110': {} }, { sig_no: 111 }, false],
  ['a value', { '120': { key: 'data/type', value: '2' } }, { sig_no: 120, data: { type: 2 } }, true],
  [
    'one of several values',
    { '120': { key: 'data/type', value: ['1', '2'] } },
    { sig_no: 120, data: { type: 2 } },
    true,
  ],
  ['another value', { '120': { key: 'data/type', value: 2 } }, { sig_no: 120, data: { type: 3 } }, false],
  [
    'the value on another number',
    { '120': { key: 'data/type', value: 2 } },
    { sig_no: 121, data: { type: 2 } },
    false,
  ],
  [
    'a value in a range, on any number',
    { '100-110': { key: 'data/type', value: 2 } },
    { sig_no: 9, data: { type: 2 } },
    true,
  ],
  ['a member that is missing', { '120': { key: 'data/type', value: 'null' } }, { sig_no: 120 }, true],
])('with %s in the black list, %j drops the signal %j: %s', (_what, blackList, signal, isIgnored) => {
  expect(handleIgnoreSignal(_getREPLAYRulesV2(blackList), [signal])).toEqual(isIgnored ? [] : [signal]);
});
