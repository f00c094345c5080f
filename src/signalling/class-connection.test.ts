import { expect, test } from 'vitest';
import { connectionParametersOf, isUnderReview, type RoomFacts } from './class-connection';

const entry = (liveRoomId: number | string, lcsChannelId: string) => ({
  liveRoomId,
  lcsChannelId,
  longConnSign: { connSign: 'secret' },
});
const facts: RoomFacts = {
  uid: 21,
  options: { lcsConfig: [entry('7', 'page')], liveRoomId: '7', streamRoomId: 4, isLowDevice: true },
  classData: { lcsConfig: [entry(8, 'other'), entry(7, 'class')], liveRoomId: 9, streamId: 5 },
};

test('an AI class connects as its page says, other classes as the service says', () => {
  const config = { isLIVE: true, enableSocketChannel6: true };
  expect(connectionParametersOf(config, facts)).toMatchObject({
    connectID: 'liveMsgWin_kelt_217',
    regCacheID: 'liveMsgWin_kelt_21',
    scsConfig: { lcsChannelId: 'class' },
    streamId: '4',
    needSave2Reg: true,
    enablePongCheck: false,
  });
  expect(connectionParametersOf({ ...config, isAI: true }, facts)).toMatchObject({
    scsConfig: { lcsChannelId: 'page' },
    needSave2Reg: false,
  });
  const withoutPage = connectionParametersOf({}, { ...facts, options: {} });
  expect(withoutPage).toMatchObject({ liveRoomId: 9, scsConfig: undefined, streamId: '5' });
});

test.each([
  [{ isAI: true }, { qualityCheck: true }, {}, true],
  [{ isAI: true }, {}, { qualityCheck: 1 }, false],
  [{}, { qualityCheck: true }, { qualityCheck: '0' }, false],
  [{}, {}, { qualityCheck: '1' }, true],
  [{}, {}, {}, false],
])('a room with %o, page %o and service %o is under review: %s', (config, options, classData, expected) => {
  expect(isUnderReview(config, { uid: 1, options, classData: { liveRoomId: 7, ...classData } })).toBe(
    expected,
  );
});
