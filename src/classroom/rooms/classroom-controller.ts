import { IPCEvent, roomControllerEvent } from '../../base/events/event-bus';
import { EV2AppInitLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { behaviorLog, performanceInstance } from '../../monitoring/reports/reports';
import { apmTool } from '../../monitoring/senders/apm';
import { within } from '../../shell/tools/time-limit';
import type { Window } from '../../shell/types';
import { realTimeClient } from '../../signalling';
import { BrowserViewNameAlias, ExitRoomCloseType, MainWindowOptions } from '../../vocabulary';
import { activeRoom } from './active-room';
import { displayAwake } from './display-awake';
import { lectureActionBus } from './lecture-action-bus';
import type { MainWindow } from './main-window';
import { refuseEntry, showBrokenRequest } from './refusals';
import type { RoomOptions } from './room-request';
import { revealRoom, showNextRoom } from './room-reveal';
import { openRoomWindow } from './room-window';
import { mixRoomDataInit } from './second-generation';
import { upcalls } from './upcalls';

/** How long to wait for the next class's window. After that the old class is left anyway. */
const NEXT_ROOM_LIMIT_MS = 3000;

/** The pages without which a class can't go on. */
const VITAL_PAGE_NAMES: readonly string[] = [
  MainWindowOptions.NAME,
  BrowserViewNameAlias.ROOM,
  BrowserViewNameAlias.COURSECONTAINER,
];

/** The window in which live and AI lessons run. There is one at most. */
class ClassroomController {
  /** The latest class's window, kept after the class until the next one opens. */
  mainManager: MainWindow | null = null;
  /** Opened while the service is still asked whether the class may be entered. */
  private preparedWindow: MainWindow | undefined;

  /** Once, when the first home page is there. */
  setup(): void {
    roomControllerEvent.emit('setup');
    this.realTimeClientSetup();
  }

  GoClassRoom(roomConfig: RoomOptions): void {
    EV2AppInitLog.info('GoClassRoom', roomConfig);
    const { enter } = roomConfig;
    if (!enter) return void showBrokenRequest('进教室参数异常(enter url)，请退出重新进入！');
    performanceInstance.metricsReport({ hi: -2 });
    try {
      this.initAll(enter, roomConfig);
    } catch (error) {
      EV2AppInitLog.error('initALL', error);
      refuseEntry('window');
    }
    roomControllerEvent.emit('GoClassRoom');
  }

  /**
   * Opens the class's window out of sight, before it is certain that the student may enter. That saves time, because
   * the browser is slow to open a window.
   */
  prepareWindow({ sanLive }: RoomOptions): Window | null | undefined {
    if (!this.preparedWindow || this.preparedWindow.currentWindow?.isDestroyed) {
      this.preparedWindow = openRoomWindow(sanLive ? 'bwSanlive' : 'bw');
    }
    return this.preparedWindow?.currentWindow;
  }

  /** Ends the prepared window: there is no class after all. */
  async closePreparedWindow(): Promise<void> {
    const { preparedWindow } = this;
    this.preparedWindow = undefined;
    await preparedWindow?.destory();
  }

  private initAll(url: string, roomConfig: RoomOptions): void {
    const window = this.prepareWindow(roomConfig);
    const mainWindow = this.preparedWindow;
    this.preparedWindow = undefined;
    if (!mainWindow || !window) return void refuseEntry('window');
    this.mainManager = mainWindow;
    mixRoomDataInit(mainWindow, window);
    // An older classroom calls the older host object, and so do views that other views have opened.
    upcalls.serveOlderPages();
    this.bindEvent(window);
    activeRoom.enter(
      window,
      () => mainWindow.browserViews[BrowserViewNameAlias.ROOM]?.bv.page ?? window.page,
    );
    revealRoom(mainWindow, window, url);
    displayAwake.start();
    behaviorLog.openListenTask(mainWindow);
  }

  private bindEvent(window: Window): void {
    window.on('close', () => {
      const closeType = appState.getState(STATE.ROOM.IS_EXIT_CLASS_ROOM);
      EV2AppInitLog.info('liveRoomWindow close 3正常 1右键', closeType);
      const { action, origin } = ExitRoomCloseType;
      apmTool._log2APM({ bus_interroom_exit: closeType === action ? action : origin });
      stopWatching();
    });
    window.on('closed', () => {
      roomControllerEvent.emit('reset');
      EV2AppInitLog.info('2.0close done');
      roomControllerEvent.emit('closeDone');
    });
    const onPageGone = (page: { name: string }) => {
      EV2AppInitLog.info('roomControllerEvent render-process-gone', page);
      if (!VITAL_PAGE_NAMES.includes(page.name)) {
        return lectureActionBus.dispatchToRenderer({ event: 'CONTAINER_TIMEOUT', data: page });
      }
      // The student is on the way home, or to the next class.
      const { current } = activeRoom;
      if (current?.isLeft || current?.isBeingReplaced) return;
      // The student wants to leave, often because the page was hanging.
      if (current?.isBeingClosed) return window.close();
      // Several pages may die at once, but the class must be entered again only once.
      stopWatching();
      activeRoom.emit('lost');
    };
    const stopWatching = () => roomControllerEvent.off('render-process-gone', onPageGone);
    roomControllerEvent.on('render-process-gone', onPageGone);
  }

  /**
   * Shows the next class's window over the open room before it leaves the room. The student never sees the desktop.
   * Calls `turnBack` if the student closes that window before there is a class in it.
   */
  async switchRoom(options: RoomOptions, turnBack: () => void): Promise<void> {
    const { current } = activeRoom;
    const nextWindow = this.prepareWindow(options);
    if (nextWindow && current) {
      nextWindow.on('close', () => this.preparedWindow?.currentWindow === nextWindow && turnBack());
      current.isBeingReplaced = true;
      await showNextRoom(current, nextWindow);
      await within(nextWindow.whenShown(), NEXT_ROOM_LIMIT_MS);
    }
    await current?.leave();
  }

  /** Lets pages start and stop a small connection of their own, before the class's connection or without one. */
  private realTimeClientSetup(): void {
    IPCEvent.on('realTimeClient', ({ type, data }) => {
      EV2AppInitLog.info(`realTimeClient ${type}`);
      if (type === 'start') realTimeClient.start(data, this.mainManager);
      else if (type === 'stop') realTimeClient.stop();
    });
    roomControllerEvent.on('closeDone', () => realTimeClient.stop());
  }
}

export const EV2AppInit = new ClassroomController();
