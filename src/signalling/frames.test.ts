import { expect, test, vi } from 'vitest';
import { SignalManagerLog } from '../base/log/logger';
import { formatMsgList, msgListStructure, noteEntries, noteSignals } from './frames';

const [CUT, WHOLE] = ['{"sig_no":', '{"sig_no":5}'];
const DEEP_JSON = `${'{"a":'.repeat(9999)}0${'}'.repeat(9999)}`;
/** Code that logs or compares its id fails. */
const TEXTLESS = '{"sig_no":6,"sig_uid":{"toString":1}}';

test.each([
  ['NormalChannel', () => msgListStructure([CUT, WHOLE])],
  ['NormalChannel', () => msgListStructure([DEEP_JSON, WHOLE])],
  ['NormalChannel', () => msgListStructure([TEXTLESS, WHOLE])],
  ['NoteChannel', () => noteSignals([CUT, WHOLE].map((msg_data, signal_id) => ({ msg_data, signal_id })))],
  [
    'NoteChannel',
    () => noteSignals([DEEP_JSON, WHOLE].map((msg_data, signal_id) => ({ msg_data, signal_id }))),
  ],
  ['NoteChannel', () => noteEntries([{ msg_data: WHOLE }, { signal_id: 1, sig_no: 5 }])],
])('a signal that %s cannot read is logged, and the others are still read', (who, read) => {
  const log = vi.spyOn(SignalManagerLog, 'info').mockClear();
  expect(read()).toMatchObject([{ sig_no: 5 }]);
  expect(log.mock.calls.flat()).toEqual([expect.stringContaining(`dropped by ${who}`)]);
});

test("ids of open interactions that can't be written as JSON count as none", () => {
  const msg_data = JSON.stringify({ data: `{"interact_contain_id":[${DEEP_JSON}]}` });
  expect(formatMsgList([{ signal_id: 7, msg_data }])).toEqual({ signal_id: 7, interact_contain_id: [] });
});
