import { readFile } from 'node:fs/promises';
import { join, sep } from 'node:path';
import { isCocos } from '../../base/class-data/source-types';
import { logDroppedSignal } from '../../base/log/dropped-signals';
import { SignalManagerLog } from '../../base/log/logger';
import { isMac } from '../../base/tools/environment';
import type { ContainerTaskError } from '../../containers';
import type { Transferable, Unsubscribe } from '../../shell/types';
import { SignalStore } from '../../signalling/recorded-signals';
import {
  AISignalPlayerIpcEvent,
  type ClassSignal,
  type ContainerPackage,
  Hooks,
  IAISignalAction,
  type LectureRoomConfig,
  sourceNameNoMap,
} from '../../vocabulary';
import type { ZozodAdContainerManager } from '../containers/container-manager';
import type { MainWindow } from '../rooms/main-window';

/** What the page asks for: a question opens, or the one that was opened last closes. */
export interface AIPlayAction {
  action: IAISignalAction;
  data: { interactId: number | string; extData?: Record<string, unknown>; retry?: boolean };
}

export interface AIThumbnailConfig {
  /** Address of the folder that holds the pictures. */
  prefix: string;
  config: unknown;
}

export interface AISignalPlayerDependencies {
  containers: Pick<ZozodAdContainerManager, '_queryContainerInfo' | '_handleAIAction'>;
  listRoomContainers(): ContainerPackage[];
}

type PlayResult = { status: 0; data: Record<string, never> } | { status: 1; errmsg: string };

/** The state of one class. The next class gets a new one. */
interface Lesson {
  window: MainWindow;
  signalStore: SignalStore | undefined;
  whenThumbnailsRead: Promise<AIThumbnailConfig | undefined>;
  /** The signal that closes what was opened last. */
  closeSignal?: ClassSignal;
  /** The view that is told when a container fails: the last one that has played a question. 0 stands for all views. */
  viewId: number;
}

/**
 * The questions of a recorded AI lesson. The page plays the lesson's video and says when a question opens or closes;
 * its recorded signal then goes to the container.
 */
export class AISignalPlayer {
  private lesson: Lesson | undefined;
  private unsubscribe: Unsubscribe = () => {};

  constructor(private readonly dependencies: AISignalPlayerDependencies) {}

  _bootstrap({ sourceConfig }: LectureRoomConfig, window: MainWindow): void {
    this._stop();
    const signalFolder = sourceConfig?.[sourceNameNoMap.LBP_SIGNAL]?.path;
    const thumbnailFolder = sourceConfig?.[sourceNameNoMap.THUMBNAIL]?.path;
    if (!signalFolder) SignalManagerLog.error('not found AI signalPath path config!!');
    if (!thumbnailFolder) SignalManagerLog.error('not found AI video thumbnail path config!!');
    this.lesson = {
      window,
      signalStore: signalFolder ? openSignals(signalFolder) : undefined,
      whenThumbnailsRead: thumbnailFolder ? readThumbnails(thumbnailFolder) : Promise.resolve(undefined),
      viewId: 0,
    };
    this.unsubscribe = window.onMainMessage((name, request, { sourceID }) =>
      this.serve(name, request, sourceID),
    );
  }

  _stop(): void {
    this.unsubscribe();
    this.unsubscribe = () => {};
    this.lesson = undefined;
  }

  private async serve(name: string, request: Transferable, viewId: number): Promise<void> {
    const { lesson } = this;
    if (!lesson) return;
    const reply = (data: unknown) => sendToView(lesson.window, name, data, viewId);
    switch (name) {
      case AISignalPlayerIpcEvent.AI_GET_SIGNALIST:
        return reply(lesson.signalStore?.getAllOriginSignals() ?? []);
      case AISignalPlayerIpcEvent.AI_GET_ROOM_CONTAINER:
        return reply(this.dependencies.listRoomContainers());
      case AISignalPlayerIpcEvent.AI_GET_MENU_LIST:
        // AI lessons have no menu, but a page that asks for one waits for an answer.
        return reply([]);
      case AISignalPlayerIpcEvent.AI_GET_VIDEO_THUMBNAIL:
        return reply((await lesson.whenThumbnailsRead) ?? {});
      case AISignalPlayerIpcEvent.AI_PLAY_ACTION: {
        const result = await this.play(lesson, request);
        lesson.viewId = viewId;
        return reply(result);
      }
    }
  }

  /** Always ends with an answer: the page sends nothing more until it has one. */
  private async play(lesson: Lesson, request: AIPlayAction): Promise<PlayResult> {
    const isOpening = request.action === IAISignalAction.SEND;
    SignalManagerLog.info(`AI_PLAY_ACTION 当前是${isOpening ? '发题' : '关题'}`, request, lesson.closeSignal);
    try {
      const signal = isOpening
        ? await this.prepareOpeningSignal(lesson, request)
        : makeClosingSignal(lesson, request);
      await this.dependencies.containers._handleAIAction(signal);
      return { status: 0, data: {} };
    } catch (error) {
      const { message } = error as Error;
      logDroppedSignal('AISignalPlayer', {}, message);
      return { status: 1, errmsg: message };
    }
  }

  /** Adds the page's data to the question's recorded signal. The data stays there when the question is opened again. */
  private async prepareOpeningSignal(
    lesson: Lesson,
    { data: { interactId, extData } }: AIPlayAction,
  ): Promise<ClassSignal> {
    const signal = lesson.signalStore?.getSignalByInteractID(Number(interactId));
    if (!signal) throw new Error(`no signal for interaction ${interactId}`);
    signal.data = { ...signal.data, ...extData };
    const container = await this.dependencies.containers._queryContainerInfo(signal);
    if (!container) throw new Error(`no container for signal ${signal.sig_no}`);
    lesson.closeSignal = { sig_no: container.closeSignalNo, data: {}, sig_v: 2, sig_ss: 0 };
    return signal;
  }

  /** Tells the playing page that a container has failed. The room page has been told before. */
  _handleErrorSignalHandle({ timeout, name, sourceType, task, message }: ContainerTaskError): void {
    if (!this.lesson) return;
    const text = `ContainerError ${sourceType}_${task}_${message}`;
    if (isCocos(sourceType) && (task === Hooks.LOAD || task === Hooks.BOOTSTRAP)) {
      SignalManagerLog.error(`${text} 不分发异常信息。`);
      return;
    }
    SignalManagerLog.error(text);
    const { window, viewId } = this.lesson;
    const error = { timeout, name, task, message, sourceType };
    sendToView(window, AISignalPlayerIpcEvent.AI_CONTAINER_ERROR_CB, error, viewId);
  }
}

function sendToView(window: MainWindow, type: string, data: unknown, viewId: number): void {
  window.send2RenderProcess(AISignalPlayerIpcEvent.RETURN_DATA, { type, data }, { targetId: viewId });
}

function makeClosingSignal(lesson: Lesson, { data: { extData } }: AIPlayAction): ClassSignal {
  if (!lesson.closeSignal?.sig_no) throw new Error('nothing to close');
  return { ...lesson.closeSignal, data: { ...extData } };
}

function openSignals(folder: string): SignalStore {
  const signalPath = join(folder, 'merge_signal.txt');
  SignalManagerLog.info('本地信令文件地址: ', signalPath);
  return new SignalStore(signalPath, 'interactID');
}

async function readThumbnails(folder: string): Promise<AIThumbnailConfig | undefined> {
  const mapPath = join(folder, 'map.txt');
  SignalManagerLog.info('deepMapTxtPath', mapPath);
  try {
    const config = JSON.parse(await readFile(mapPath, 'utf8'));
    const prefix = folder.startsWith('file:///') ? folder : `file://${folder}${sep}`;
    return { prefix: isMac ? encodeURI(prefix) : prefix, config };
  } catch (error) {
    SignalManagerLog.error('_parseVideoThumbnail error', error);
    return undefined;
  }
}
