import { IPCEvent, roomControllerEvent } from '../../base/events/event-bus';
import { inBackground } from '../../base/log/background';
import { EV2AppInitLog } from '../../base/log/logger';
import { appState, STATE } from '../../base/store/state-hub';
import { behaviorLog, performanceInstance } from '../../monitoring/reports/reports';
import { apmTool } from '../../monitoring/senders/apm';
import { within } from '../../shell/tools/time-limit';
import type { Window } from '../../shell/types';
import {
  BrowserViewNameAlias,
  ExitRoomCloseType,
  ExitRoomType,
  IEntryEnum,
  MainWindowOptions,
} from '../../vocabulary';
import { refuse, showBrokenRequest } from '../entry/refusals';
import type { RoomOptions } from '../entry/room-request';
import { neighbours } from '../neighbours';
import { displayAwake } from './display-awake';
import { showHome } from './home-return';
import type { MainWindow } from './main-window';
import { coverUntilThere, reveal } from './room-reveal';
import { openRoomWindow } from './room-window';

/** The old class is left without the next one's window after this time (ms). */
const NEXT_ROOM_LIMIT = 3000;

/** Without one of these there is no class to go on with. */
const VITAL_PAGES: readonly string[] = [
  MainWindowOptions.NAME,
  BrowserViewNameAlias.ROOM,
  BrowserViewNameAlias.COURSECONTAINER,
];

/** The window in which live and AI lessons run. There is one at most. */
export class ClassroomController {
  /** Kept after its class until the next one opens. */
  mainManager: MainWindow | null = null;
  private isClassSwitching = false;
  /** Opened while the service is still asked whether the class may be entered. */
  private prepared: MainWindow | undefined;
  private stopWatching = () => {};

  get mainWindow(): Window | null {
    return this.mainManager?.currentWindow ?? null;
  }

  /** The student is in class. */
  get isOpen(): boolean {
    return this.mainManager !== null && !this.mainManager.isLeft;
  }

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
      refuse('window');
    }
    roomControllerEvent.emit('GoClassRoom');
  }

  /** The browser takes its time over a window: out of sight it can begin before it is certain that there is a class. */
  prepare({ sanLive }: RoomOptions): Window | null | undefined {
    if (!this.prepared || this.prepared.currentWindow?.isDestroyed) {
      this.prepared = openRoomWindow(sanLive ? 'bwSanlive' : 'bw');
    }
    return this.prepared?.currentWindow;
  }

  /** There is no class after all. */
  async giveUp(): Promise<void> {
    const { prepared } = this;
    this.prepared = undefined;
    await prepared?.destory();
  }

  private initAll(url: string, roomConfig: RoomOptions): void {
    const window = this.prepare(roomConfig);
    const room = this.prepared;
    this.prepared = undefined;
    if (!room || !window) return void refuse('window');
    neighbours.pageChannels._setMainWindow(room);
    // An older classroom calls the older host object, and so do views that other views have opened.
    neighbours.serveOlderPages();
    this.mainManager = room;
    this.bindEvent(window);
    reveal(room, window, url);
    displayAwake.start();
    behaviorLog.openListenTask(room);
  }

  private bindEvent(window: Window): void {
    window.on('close', () => {
      const exit = appState.getState(STATE.ROOM.IS_EXIT_CLASS_ROOM);
      EV2AppInitLog.info('liveRoomWindow close 3正常 1右键', exit);
      const { action, origin } = ExitRoomCloseType;
      apmTool._log2APM({ bus_interroom_exit: exit === action ? action : origin });
      this.leave(ExitRoomType.fromWindowClose, { liveRoomWindow: window });
    });
    const onPageGone = (page: { name: string }) => {
      EV2AppInitLog.info('roomControllerEvent render-process-gone', page);
      if (!VITAL_PAGES.includes(page.name)) return neighbours.tellRoom('CONTAINER_TIMEOUT', page);
      // The student is on his way to the next one.
      if (this.isClassSwitching) return;
      // Pages die in company: the class is entered again once.
      this.stopWatching();
      this.leave(ExitRoomType.fromWindowCrash, {});
    };
    roomControllerEvent.on('render-process-gone', onPageGone);
    this.stopWatching = () => roomControllerEvent.off('render-process-gone', onPageGone);
  }

  private leave(from: ExitRoomType, options: object): void {
    inBackground('leaving class', neighbours.entryHandle(IEntryEnum.ExitRoomEntry, { from, options }));
  }

  /** Another class takes the place of the open one. Answers whether that has begun. */
  async switchRoom({ enter, sanLive }: RoomOptions): Promise<boolean> {
    const enterNext = () => {
      this.isClassSwitching = false;
      EV2AppInitLog.info('switchRoom GoClassRoom');
      const request = [JSON.stringify({ enter, sanLive })];
      inBackground('switch of rooms', neighbours.entryHandle(IEntryEnum.GoClassRoomEntry, request, true));
    };
    const room = this.mainManager;
    if (!room || room.isClosed) {
      enterNext();
      return true;
    }
    // The old class has still something to put away when it tells that it is closed.
    const onClosed = () => setImmediate(enterNext);
    roomControllerEvent.once('closeDone', onClosed);
    this.isClassSwitching = true;
    // The student sees that he is led on, and not his desktop between the two.
    const next = this.prepare({ sanLive });
    if (next) coverUntilThere(next);
    await within(next?.whenShown() ?? Promise.resolve(), NEXT_ROOM_LIMIT);
    try {
      await room.close();
      return true;
    } catch (error) {
      roomControllerEvent.off('closeDone', onClosed);
      this.isClassSwitching = false;
      await this.giveUp();
      EV2AppInitLog.error('switchRoom', error);
      return false;
    }
  }

  /** `isClosing`: the window closes by itself, and only what belongs to it has to end. */
  async doClose(window: Window | null, isClosing = false): Promise<void> {
    this.stopWatching();
    try {
      if (!this.isClassSwitching) showHome();
      if (window && !window.isDestroyed) window.page.send('closeClassWindow');
      await this.mainManager?.close(isClosing);
      roomControllerEvent.emit('reset');
      EV2AppInitLog.info('2.0close done');
    } catch (error) {
      EV2AppInitLog.error('2.0 close error : ', error);
    }
    roomControllerEvent.emit('closeDone');
  }

  /** A page's own small connection to a class, before or without the lecture's. */
  private realTimeClientSetup(): void {
    const { realTimeClient } = neighbours;
    IPCEvent.on('realTimeClient', ({ type, data }: { type: string; data: Record<string, unknown> }) => {
      EV2AppInitLog.info(`realTimeClient ${type}`);
      if (type === 'start') realTimeClient.start(data, this.mainManager);
      else if (type === 'stop') realTimeClient.stop();
    });
    roomControllerEvent.on('closeDone', () => realTimeClient.stop());
  }
}

export const EV2AppInit = new ClassroomController();
