/** Reads what the client's stores know of the class. Pages have written it, so its form is checked. */
import { commonData } from '../base/class-data/common-data';
import { COMMON_BIZ_KEY } from '../base/class-data/local-common-data';
import { appState, STATE } from '../base/store/state-hub';
import { asRecord } from '../monitoring/senders/values';
import type { RoomFacts } from './class-connection';
import type { OperatedSignals } from './signal-filter';

const asList = (value: unknown) => (Array.isArray(value) ? value : []);

export function readRoomFacts(): RoomFacts {
  const options = asRecord(appState.getState(STATE.ROOM.GO_ROOM_OPTIONS));
  return {
    uid: appState.getState(STATE.USER.UID),
    options: { ...options, lcsConfig: asList(options.lcsConfig) },
    classData: {
      lcsConfig: asList(asRecord(commonData.getInitData()).lcsConfig),
      liveRoomId: commonData.getLiveRoomId(),
      streamId: asRecord(commonData.getStreamConf()).streamId as string | undefined,
      isLowDevice: commonData.getLowDevice(),
      qualityCheck: commonData.getQualityCheck(),
    },
  };
}

export const operatedSignals: OperatedSignals = {
  readOperatedIds() {
    const key =
      commonData.getGeneralData(COMMON_BIZ_KEY.OPERATED_SIGNAL_CACHE_KEY) ||
      `${commonData.getCourseId()}_${commonData.getLessonId()}`;
    return commonData.getOperatedSignIds(key).split(',');
  },
  readAnswerStates: () => asList(commonData.getInteractAnswerStatus()),
};
