import { inBackground } from '../../base/log/background';
import { GoClassRoomLog } from '../../base/log/logger';
import type { LectureRoomConfig } from '../../vocabulary';
import type { PermanentStatus } from '../containers/class-containers';
import type { MainWindow } from '../rooms/main-window';
import type { LectureOptions } from './room-config';

/** Something that runs as long as a class. Stopping what doesn't run is harmless. */
export interface LectureService {
  _bootstrap(config: LectureRoomConfig, window: MainWindow): void;
  _stop(): void;
}

export interface LectureServices {
  socket: LectureService & { _start(): Promise<void> };
  signals: LectureService & { _whenPermanentInitDone(status: PermanentStatus): void };
  /** Carries notices between these services and the room's page. */
  bus: LectureService;
  /** Only the AI classroom has one. */
  aiPlayer?: LectureService;
  containers: LectureService & {
    _start(): void;
    whenPermanentInitDone(callback: (status: PermanentStatus) => void): void;
  };
}

/** The room page's own start comes first. */
const CONTAINER_START_DELAY_MS = 500;

/** The services of one kind of classroom: what starts and stops, and in which order. */
export class RoomLecture {
  private containerStartTimer: NodeJS.Timeout | undefined;

  constructor(
    private readonly name: 'mixRoom' | 'aiRoom',
    private readonly services: LectureServices,
    readonly _translateConfig: (options: LectureOptions) => LectureRoomConfig,
  ) {}

  _bootstrap(options: LectureOptions, window: MainWindow): void {
    const config = this._translateConfig(options);
    const { socket, signals, bus, aiPlayer, containers } = this.services;
    for (const service of [socket, signals, bus, aiPlayer, containers]) service?._bootstrap(config, window);
    this.containerStartTimer = setTimeout(() => containers._start(), CONTAINER_START_DELAY_MS);
  }

  /**
   * Opens the class's connection. A live class waits until its permanent containers can take signals. An AI class
   * doesn't, because it drives its containers itself.
   */
  _start(): void {
    const { socket, containers } = this.services;
    const connect = () => inBackground(`${this.name} _start`, socket._start());
    if (this.name === 'aiRoom') {
      connect();
      return;
    }
    containers.whenPermanentInitDone(() => {
      GoClassRoomLog.info('触发常驻容器初始化完成事件回调 - 融合直播间 - 启动长链接');
      connect();
    });
  }

  _whenPermanentInitDone(status: PermanentStatus): void {
    GoClassRoomLog.debug(
      this.name === 'mixRoom'
        ? '触发常驻容器初始化完成事件回调 - 融合直播间 - 初始化 noteSignalPlayer'
        : '触发常驻容器初始化完成事件回调 - AI直播间 - 初始化 noteSignalPlaye',
      status,
    );
    this.services.signals._whenPermanentInitDone(status);
  }

  /** Stops all services, even if one of them fails to stop. */
  _close(): void {
    GoClassRoomLog.info(`${this.name} close`);
    clearTimeout(this.containerStartTimer);
    const { socket, signals, containers, aiPlayer, bus } = this.services;
    for (const service of [socket, signals, containers, aiPlayer, bus]) {
      try {
        service?._stop();
      } catch (error) {
        GoClassRoomLog.error(`${this.name} close error`, error);
      }
    }
  }
}
