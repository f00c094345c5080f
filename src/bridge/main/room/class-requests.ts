/** The way into class, the pages on it, and the services of the running lesson. */
import { IpcLog, ThemeDownloadLog } from '../../../base/log/logger';
import { messageOf } from '../../../base/tools/failures';
import { classroomV2, lectureManager, type MainWindow } from '../../../classroom';
import { activeRoom } from '../../../classroom/rooms/active-room';
import { theme } from '../../../courseware/lesson-themes';
import { ExitRoomType } from '../../../vocabulary';
import type { CallerIds, classRequests } from '../../../vocabulary/contracts/second-generation';
import { enterClass, leaveClass } from '../class-and-quit';
import { enveloped, type RoomCall, type RoomHandlers } from './room-call';

export const classHandlers: RoomHandlers<typeof classRequests> = {
  // A page may leave its room and ask for another class in one go.
  EV2GoClassRoom: (_, args) => {
    IpcLog.info('v2', '进入教室');
    enterClass(args);
  },
  EV2ExitClassRoom: (call, config) => {
    IpcLog.info('v2', '退出教室');
    if (isFromEarlierRoom(call, config)) return;
    leaveClass(ExitRoomType.fromActionV2, { config, v2MainWindow: call.room });
  },

  EV2RegEnterRoomFlowConfig: (_, config) => classroomV2._regEnterRoomIngPageRouter(config as string[]),
  EV2RegEnterRoomPageConfig: (_, config) =>
    classroomV2._regEnterRoomIngPageConfig(config as Record<string, string>),
  EV2PageSwitch: (call, { from, to = '', config = {} }) =>
    classroomV2._pageSwitch(from, to, config, call.room ?? call.event.page),
  PCStageSwitch: (call, { stage, options = {} }) => {
    if (!hasStudentLeft(call)) classroomV2._pcStageSwitch(stage, options as Record<string, unknown>);
  },
  EV2jumpUrl: (call, { to, config }) =>
    to ? classroomV2._jumpUrl(to, config as object, call.room ?? call.event.page) : false,

  LectureBootstrap: createLectureHandler((options, room) => lectureManager._lectureBootstrap(options, room)),
  LectureStart: createLectureHandler(options => lectureManager._lectureStart(options)),
  LectureClose: createLectureHandler(() => lectureManager._lectureClose()),
  // Pages announce these two; nothing has to happen.
  LectureSwitch: ({ channel }, options) => IpcLog.debug(channel, options),
  LectureRestart: ({ channel }, options) => IpcLog.debug(channel, options),

  EV2GetFeedbackData: async (_, file) => {
    ThemeDownloadLog.debug('_getFeedbackData', file);
    try {
      return await theme._getThemeFileById(file.name, file.type, file.id);
    } catch (error) {
      ThemeDownloadLog.error('_getFeedbackData', file, messageOf(error));
      return '';
    }
  },
};

/**
 * Whether a closed page of an earlier class has sent the request. It may arrive while the student is in the next class, and
 * must neither end that class nor start or stop its services. A view that has closed itself can still leave its own class.
 */
const isFromEarlierRoom = ({ event, room }: RoomCall, ids: CallerIds): boolean =>
  event.page.isDestroyed && ids.bwId !== room?.currentWindow?.id;

/** The lesson may move on while the room is closing. The student stays at home then. */
const hasStudentLeft = ({ room }: RoomCall): boolean =>
  Boolean(room?.currentWindow && activeRoom.hasLeft(room.currentWindow));

function createLectureHandler(step: (options: Record<string, unknown>, room: MainWindow) => unknown) {
  return enveloped(async (call: RoomCall, options: Record<string, unknown>) => {
    IpcLog.debug(call.channel, options);
    if (!call.room || isFromEarlierRoom(call, options)) throw new Error('no classroom window is open');
    await step(options, call.room);
  });
}
