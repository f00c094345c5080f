import { GoClassRoomLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { apmTool } from '../../monitoring/senders/apm';
import { grayControl } from '../../settings/gray-control';
import type { StreamRequest } from '../../vocabulary/contracts/second-generation';
import { classCourseware } from '../courseware/class-courseware';
import type { RoomOptions, RoomUrlArguments } from '../rooms/room-request';
import { CoursewareOnTheWay, type PageListener } from './on-the-way';
import { aiRoomKind, mixRoomKind, type RoomKind } from './room-kinds';

/** A download that ended within this time before the page asks is still good. */
const RESULT_VALID_MS = 30_000;

/** How what the page needs compares with what has been fetched ahead. */
export interface CheckState {
  isSameCourse: boolean;
  sourceHasDiff: boolean;
  preReady: boolean;
  preFinishNear30: boolean;
  actionCallGAP: number;
}

type Action = 'restart' | 'answer' | 'download' | 'forward';

function chooseAction(state: CheckState, hasResult: boolean): [action: Action, reason: string] {
  const { isSameCourse, sourceHasDiff, preReady, preFinishNear30 } = state;
  if (!isSameCourse) return ['restart', '课程数据不一致。'];
  if (sourceHasDiff) return ['restart', '课件数据不一致。停止当前预下载(如有)，并重新下载。'];
  if (!preReady) return ['forward', '数据一致，预下载进行中。转发回调。'];
  return preFinishNear30 && hasResult
    ? ['answer', '数据一致，预下载30s内已完成。直接使用预下载结果。']
    : ['download', '数据一致，但预下载结果陈旧或无效。重新下载。'];
}

/** The courseware of a class: fetched on the way to it, and handed to its page. One for each kind of class. */
export class ClassPreload<Courseware = unknown> {
  private readonly preDownload: CoursewareOnTheWay;

  constructor(private readonly kind: RoomKind<Courseware>) {
    this.preDownload = new CoursewareOnTheWay(kind as RoomKind);
  }

  /** Begins to fetch the courseware. Opening the classroom doesn't wait for it. */
  async _goClassRoomOnlyPreload(options: RoomOptions, urlArguments: RoomUrlArguments): Promise<void> {
    const { lessonId, courseId } = urlArguments;
    this.log(`_goClassRoomOnlyPreload lessonId=${lessonId} courseId=${courseId}`);
    await this.preDownload.startPreDownload(options, urlArguments);
  }

  /** Forgets the download that began ahead, because its transfer ends when the class is left. */
  _exitClassRoom(): void {
    this.preDownload.forget();
  }

  /** Serves the page's request. `listener` passes it each message of the download. */
  serveDownloadRequest(listener: PageListener, request: StreamRequest): void {
    if ('action' in request) {
      this.stopAll();
      return;
    }
    const courseware = request.data as Courseware;
    if (!grayControl.queryGrayConfig(this.kind.grayKey)) {
      this.log('预下载开关未打开，直接下载');
      this.kind.download(courseware, listener, false);
      return;
    }
    const state = this.checkState(courseware);
    apmTool._log2APMV2({
      point: this.kind.point,
      lessonId: appState.getState(STATE.ROOM.LESSON_ID),
      ...state,
    });
    const { result } = this.preDownload;
    const [action, reason] = chooseAction(state, result !== undefined);
    this.log(`${reason}checkstate=${JSON.stringify(state)}`);
    if (action === 'answer' && result) listener(result);
    else if (action === 'forward') this.preDownload.forwardTo(listener);
    else {
      if (action === 'restart') this.stopAll();
      this.kind.download(courseware, listener, false);
    }
  }

  /**
   * Stops the current transfer, even one that began ahead. Otherwise the page's next request would join it, whatever
   * packages it lists.
   */
  private stopAll(): void {
    classCourseware.stopDownload();
    this.preDownload.forget();
  }

  private checkState(courseware: Courseware): CheckState {
    const { preDownload } = this;
    const missingKeys = preDownload.findMissingKeys(this.kind.sourcesOf(courseware));
    const { ageMs } = preDownload;
    return {
      isSameCourse: preDownload.isForLesson(
        appState.getState(STATE.ROOM.LESSON_ID),
        appState.getState(STATE.ROOM.COURSE_ID),
      ),
      sourceHasDiff: preDownload.isListUnknown || missingKeys.length > 0,
      preReady: !preDownload.isRunning,
      preFinishNear30: ageMs < RESULT_VALID_MS,
      actionCallGAP: ageMs,
    };
  }

  private log(text: string): void {
    GoClassRoomLog.info(`[${this.kind.requestLabel}下载]: ${text}`);
  }
}

/** The courseware of both kinds of class, by the name of the road that leads there. */
export const preload = { mix: new ClassPreload(mixRoomKind), ai: new ClassPreload(aiRoomKind) };
