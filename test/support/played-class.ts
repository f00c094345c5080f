/** A class without a browser: its window, packages and pages are played, and mocks note what the child would see. */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import { signalEvent } from '../../src/base/events/event-bus';
import type { ResourceGate } from '../../src/classroom/containers/class-containers';
import { ZozodAdContainerManager } from '../../src/classroom/containers/container-manager';
import type { BusListener, MainWindow } from '../../src/classroom/rooms/main-window';
import type {
  ClassSignal,
  CloseType,
  ContainerPackage,
  ContainerSignalType,
  LectureRoomConfig,
  LectureUpdateMessage,
} from '../../src/vocabulary';
import { PlayedHost } from './played-containers';

/** Each package has five signal numbers from `firstNumber` on: they start, update, reset, close and feed it. */
const PACKAGES = {
  courseContainer: { sourceType: 81, firstNumber: 10 },
  CODE_114: { sourceType: 114, firstNumber: 20 },
};
export const [START, UPDATE, RESET, CLOSE, NORMAL] = [0, 1, 2, 3, 4];
const SOURCE = { sourceID: 8, sourceContainer: 'browserView' };

export const createQuestionSignal = (kind: number, data = {}): ClassSignal => ({
  sig_no: String(20 + kind),
  data,
});
export const createLessonSignal = (kind: number, data = {}): ClassSignal => ({
  sig_no: String(10 + kind),
  data,
});
export const sendAsTeacher = (...signals: ClassSignal[]) =>
  signalEvent.emit('SP_ON_MESSAGE', signals, 'NORMAL');

export class PlayedClass {
  readonly host = new PlayedHost();
  readonly handleTid = vi.fn<ResourceGate['handleTid']>().mockResolvedValue(true);
  /** Whether a package comes at the second attempt. */
  readonly reTryTid = vi.fn<ResourceGate['reTryTid']>().mockResolvedValue(true);
  readonly dispatchToRenderer = vi.fn();
  readonly sendToPage = vi.fn();
  readonly setTopBrowserView = vi.fn();
  readonly afterSignal = vi.fn<(name: string, type: ContainerSignalType) => void>();
  readonly manager: ZozodAdContainerManager;
  private readonly folder = mkdtempSync(join(tmpdir(), 'class-'));
  /** Tells the room's page whether the package of a question is coming. */
  tellOfPackage: (status: unknown) => void = () => {};
  private pageListener: BusListener = () => {};
  private roomPageListener: (message: LectureUpdateMessage) => void = () => {};

  constructor() {
    this.manager = new ZozodAdContainerManager({
      factsOfClass: () => ({
        uid: 1,
        appId: 2,
        appVersionCode: 3,
        appHost: 'https://velmora-class.example',
        place: { x: 0, y: 0 },
        common: { lessonId: 7, liveRoomId: 8 },
      }),
      readStoredD3DForAI: () => undefined,
      bus: {
        dispatchToRenderer: this.dispatchToRenderer,
        listenRendererAction: listener => {
          this.roomPageListener = listener;
        },
      },
      makeGate: tellRoomPage => {
        this.tellOfPackage = tellRoomPage;
        return { handleTid: this.handleTid, reTryTid: this.reTryTid };
      },
      tellAIPlayer() {},
      periods: { beforeSignal() {}, afterSignal: this.afterSignal },
      dropExcludedSignals: signals => signals,
    });
  }

  async begin(changes: Partial<LectureRoomConfig> = {}): Promise<unknown> {
    const config = { containerConfig: this.writePackages(), isAI: false, ...changes } as LectureRoomConfig;
    this.manager._bootstrap(config, this.createWindow());
    const whenStarted = new Promise(resolve => this.manager.whenPermanentInitDone(resolve));
    this.manager._start();
    return whenStarted;
  }

  end(): void {
    this.manager._stop();
    rmSync(this.folder, { recursive: true });
  }

  private writePackages(): ContainerPackage[] {
    return Object.entries(PACKAGES).map(([containerName, { sourceType, firstNumber }]) => {
      const path = join(this.folder, containerName);
      const signalNo = [3, 1, 2, 4, 0].map((type, index) => ({ signo: firstNumber + index, type }));
      mkdirSync(path);
      writeFileSync(join(path, 'index.html'), '');
      writeFileSync(join(path, 'container-signal.json'), JSON.stringify({ signalNo }));
      return { path, containerName, sourceType, sourceTypeName: '', resourcePath: '' };
    });
  }

  private createWindow(): MainWindow {
    const { host } = this;
    return {
      checkAlive: (name: string) => host.checkAlive(name),
      addBrowserView: (options: { name: string }) => void host.load(options),
      destroyBrowserView: ({ name }: { name: string }) => host.destroyBrowserView(name),
      onMainMessage: (listener: BusListener) => {
        this.pageListener = listener;
        return () => {};
      },
      send2RenderProcess: this.sendToPage,
      browserViewManager: {
        setOpenD3D() {},
        setTopBrowserView: async (name: string) => this.setTopBrowserView(name),
        getBrowserViewPageContents: ({ name }: { name: string }) => host.views.get(name),
      },
    } as unknown as MainWindow;
  }

  /** The room's page wants the package fetched once more. */
  retryPackage(tid: number): void {
    this.roomPageListener({ event: 'RETRY_TID_RESOURCE_INTERCEPT', data: { tid } });
  }

  /** A page of the class wants a container closed. */
  async close(name: string, type: CloseType, cbKey = 3): Promise<void> {
    await this.pageListener('ContainerManagerEnsureClose', { cbKey, data: { name, type } }, SOURCE);
  }
}
