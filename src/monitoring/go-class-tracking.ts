export interface GoClassData {
  courseId: string | number;
  lessonId: string | number;
  roomType: number;
  uid?: string | number;
}
export interface GoClassTracking extends GoClassData {
  startTime: number;
  uid: string | number;
  traceId: string;
  isFirstVisit: boolean;
}
export type TrackingStatus =
  { isTracking: false } | { isTracking: true; startTime: number; duration: number; data: GoClassTracking };

export class GoClassTrackingService {
  startTracking(_data: GoClassData): void {}
  endTracking(_data: Partial<GoClassTracking> = {}): void {}
  cancelTracking(): void {}
  getTrackingStatus(): TrackingStatus {
    return { isTracking: false };
  }
  getClassroomVisitInfo(_courseId: string | number, _lessonId: string | number): { isFirstVisit: 0 | 1 } {
    return { isFirstVisit: 1 };
  }
}

export const goClassTrackingInstance = new GoClassTrackingService();
