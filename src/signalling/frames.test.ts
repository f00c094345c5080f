import { expect, test, vi } from 'vitest';
import { SignalManagerLog } from '../base/log/logger';
import { formatMsgList, msgListStructure, readNoteEntries, readNoteSignals } from './frames';

const [CUT_JSON, WHOLE_JSON] = ['{"sig_no":', '{"sig_no":5}'];
const DEEP_JSON = `${'{"a":'.repeat(9999)}0${'}'.repeat(9999)}`;
/** A signal whose id can't be made into text, so code that logs or compares the id fails. */
const UNPRINTABLE_JSON = '{"sig_no":6,"sig_uid":{"toString":1}}';

test.each([
  ['NormalChannel', () => msgListStructure([CUT_JSON, WHOLE_JSON])],
  ['NormalChannel', () => msgListStructure([DEEP_JSON, WHOLE_JSON])],
  ['NormalChannel', () => msgListStructure([UNPRINTABLE_JSON, WHOLE_JSON])],
  [
    'NoteChannel',
    () => readNoteSignals([CUT_JSON, WHOLE_JSON].map((msg_data, signal_id) => ({ msg_data, signal_id }))),
  ],
  [
    'NoteChannel',
    () => readNoteSignals([DEEP_JSON, WHOLE_JSON].map((msg_data, signal_id) => ({ msg_data, signal_id }))),
  ],
  ['NoteChannel', () => readNoteEntries([{ msg_data: WHOLE_JSON }, { signal_id: 1, sig_no: 5 }])],
])('a signal that %s cannot read is logged, and the others are still read', (reader, readSignals) => {
  const log = vi.spyOn(SignalManagerLog, 'info').mockClear();
  expect(readSignals()).toMatchObject([{ sig_no: 5 }]);
  expect(log.mock.calls.flat()).toEqual([expect.stringContaining(`dropped by ${reader}`)]);
});

test("ids of open interactions that can't be written as JSON count as none", () => {
  const msg_data = JSON.stringify({ data: `{"interact_contain_id":[${DEEP_JSON}]}` });
  expect(formatMsgList([{ signal_id: 7, msg_data }])).toEqual({ signal_id: 7, interact_contain_id: [] });
});
