/** The process-wide reporters. Everyone calls them without waiting, and none throws. */

export { markPointInstance } from '../senders/mark-points';
export { TrackingPoint, tracingInstance } from '../senders/tracking';
export { baseCheckWork } from '../system/network-check';
export { actionReport } from './action-report';
export { behaviorLog } from './behavior-log';
export { countDispatchLog, type DispatchCounters } from './dispatch-counters';
export { goClassTrackingInstance } from './go-class-tracking';
export { healthInstance } from './health';
export { performanceInstance } from './performance';
export { signInstance } from './signal-trace';
export { perfManager, pointName, type StartUpMark } from './start-up-marks';
export { containerInstance } from './view-performance';
