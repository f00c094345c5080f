import { PerformanceLog } from '../../base/log/logger';
import { localData } from '../../base/store/local-data';
import { appState, STATE } from '../../base/store/state-hub';
import { grayControl } from '../../settings/gray-control';
import { IAPMToolPointName, LocalDataKey, OSKAL_KEY } from '../../vocabulary';
import { apmTool } from '../senders/apm';
import { asRecord } from '../senders/values';
import { markGoClassPoint } from './entry-metric';

type Id = string | number;

export interface GoClassData {
  courseId: Id;
  lessonId: Id;
  /** A `RoomType`. */
  roomType: number;
  uid?: Id;
}
export interface GoClassTracking extends GoClassData {
  startTime: number;
  uid: Id;
  traceId: string;
  isFirstVisit: boolean;
}
export type TrackingStatus =
  { isTracking: false } | { isTracking: true; startTime: number; duration: number; data: GoClassTracking };

/**
 * Measures how long it takes to enter a class, from the request until the room view has loaded. One class at a time.
 */
export class GoClassTrackingService {
  private trackingData: GoClassTracking | undefined;

  /** Starts a measurement, which replaces one that is still running. */
  startTracking({ courseId, lessonId, roomType, uid }: GoClassData): void {
    const isFirstVisit = recordVisit(courseId, lessonId);
    this.trackingData = {
      startTime: Date.now(),
      courseId,
      lessonId,
      uid: uid || appState.getState(STATE.USER.UID),
      roomType,
      traceId: '',
      isFirstVisit,
    };
    PerformanceLog.debug('[GoClassTracking] Sending start point:', {
      ...this.trackingData,
      point: IAPMToolPointName.GO_CLASS_START,
    });
    void markGoClassPoint(courseId, lessonId);
    PerformanceLog.debug('[GoClassTracking] Start tracking:', {
      ...this.trackingData,
      visitType: isFirstVisit ? '首次访问' : '重复访问',
    });
  }

  endTracking(data: Partial<GoClassTracking> = {}): void {
    if (!this.trackingData) {
      PerformanceLog.debug('[GoClassTracking] No tracking data found, cannot end tracking');
      return;
    }
    const endTime = Date.now();
    const { startTime } = this.trackingData;
    const duration = endTime - startTime;
    const { courseId, lessonId, uid, isFirstVisit } = { ...this.trackingData, ...data };
    const point = {
      point: IAPMToolPointName.GO_CLASS_DURATION_V2,
      duration,
      courseId,
      lessonId,
      uid,
      isFirstVisit: isFirstVisit ? 1 : 0,
      NEW_GOCLASSROOM_FLOW_AI: grayControl.queryGrayConfig(OSKAL_KEY.NEW_GOCLASSROOM_FLOW_AI),
      NEW_GOCLASSROOM_FLOW_V2: grayControl.queryGrayConfig(OSKAL_KEY.NEW_GOCLASSROOM_FLOW_V2),
    };
    PerformanceLog.debug('[GoClassTracking] Sending duration point:', point);
    apmTool._log2APMV2(point);
    PerformanceLog.debug(
      '[GoClassTracking] End tracking:',
      `${Math.round(duration / 1000)}s`,
      startTime,
      endTime,
    );
    this.cancelTracking();
  }

  cancelTracking(): void {
    this.trackingData = undefined;
  }

  getTrackingStatus(): TrackingStatus {
    if (!this.trackingData) return { isTracking: false };
    const { startTime } = this.trackingData;
    return { isTracking: true, startTime, duration: Date.now() - startTime, data: this.trackingData };
  }

  /** Tells whether the student has been there. Asking does not count as a visit. */
  getClassroomVisitInfo(courseId: Id, lessonId: Id): { isFirstVisit: 0 | 1 } {
    return { isFirstVisit: readHistory().includes(classroomKeyOf(courseId, lessonId)) ? 0 : 1 };
  }
}

export const goClassTrackingInstance = new GoClassTrackingService();

/** Stores the visit. Returns whether it is the student's first to this classroom. */
function recordVisit(courseId: Id, lessonId: Id): boolean {
  const history = readHistory();
  const key = classroomKeyOf(courseId, lessonId);
  if (history.includes(key)) return false;
  localData.set(LocalDataKey.CLASSROOM_VISIT_HISTORY, [...history, key]);
  return true;
}

function classroomKeyOf(courseId: Id, lessonId: Id): string {
  return Number(courseId) === 0 || Number(lessonId) === 0 || !courseId || !lessonId
    ? 'unknown_classroom'
    : `${courseId}_${lessonId}`;
}

/** Older clients stored a record of classroom key to {visited}. */
function readHistory(): string[] {
  const storedHistory: unknown = localData.get(LocalDataKey.CLASSROOM_VISIT_HISTORY);
  if (Array.isArray(storedHistory)) return storedHistory;
  const olderEntries = Object.entries(asRecord(storedHistory));
  if (olderEntries.length === 0) return [];
  const visitedKeys = olderEntries
    .filter(([, visit]) => asRecord(visit).visited === true)
    .map(([key]) => key);
  localData.set(LocalDataKey.CLASSROOM_VISIT_HISTORY, visitedKeys);
  return visitedKeys;
}
