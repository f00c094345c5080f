export { exitRoomEntry } from './entry/exit-room';
export { goClassRoomEntry } from './entry/go-class-room';
export { refuse } from './entry/refusals';
export { AppBusinessManager, type ExitRoomRequest, type StageContext } from './entry/stage-machine';
export { connectClassroom } from './neighbours';
export { EV2AppInit } from './rooms/classroom-controller';
export { classroomV2 } from './rooms/classroom-flow';
export type { BusListener, MainWindow, MessageSource } from './rooms/main-window';
export { roomManager } from './rooms/room-manager';
