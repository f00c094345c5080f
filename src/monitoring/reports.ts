/** The process-wide reporters. Everyone calls them without waiting, and none throws. */
export { actionReport } from './action-report';
export { behaviorLog } from './behavior-log';
export { countDispatchLog } from './dispatch-counters';
export { goClassTrackingInstance } from './go-class-tracking';
export { healthInstance } from './health';
export { markPointInstance } from './mark-points';
export { baseCheckWork } from './network-check';
export { performanceInstance } from './performance';
export { signInstance } from './signal-trace';
export { perfManager, pointName, type StartUpMark } from './start-up-marks';
export { TrackingPoint, tracingInstance } from './tracing';
export { containerInstance } from './view-performance';
