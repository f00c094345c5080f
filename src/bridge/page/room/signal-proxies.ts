/** What a classroom page can ask of the signal players, the signals and the containers, all over the event bus. */
import { ContainerManagerIpcEvent } from '../../../vocabulary/containers';
import {
  AISignalPlayerIpcEvent,
  SignalManagerIpcEvent,
  SignalPlayerIpcEvent,
} from '../../../vocabulary/signals';
import { type IpcFunc, TO_MAIN_PROCESS } from './event-bus';

interface BusClient {
  readonly invokeEmitOn: IpcFunc;
  readonly __container__?: string;
  readonly __containerId__?: number;
}
type Settle = (data: never) => void;
interface PlayerAnswer {
  type: string;
  data: never;
}

/**
 * The callers that wait for an answer. An answer names only the kind of its request, and some requests never get one.
 * So it goes to all who wait for its kind. If only the oldest got it, every later caller would get the answer to the
 * request before.
 */
class PendingAnswers {
  private readonly callers = new Map<string, Settle[]>();

  awaitAnswer<Data>(type: string, sendRequest: () => void): Promise<Data> {
    return new Promise(resolve => {
      this.callers.set(type, [...(this.callers.get(type) ?? []), resolve as Settle]);
      sendRequest();
    });
  }

  settle({ type, data }: PlayerAnswer): boolean {
    const callers = this.callers.get(type) ?? [];
    this.callers.delete(type);
    for (const settle of callers) settle(data);
    return callers.length > 0;
  }
}

class PlayerRequests {
  protected readonly pendingAnswers = new PendingAnswers();

  constructor(protected readonly client: BusClient) {}

  protected send(event: string, data: unknown = {}): void {
    this.client.invokeEmitOn.emit(event, data, TO_MAIN_PROCESS);
  }
  protected request<Data>(event: string): Promise<Data> {
    return this.pendingAnswers.awaitAnswer(event, () => this.send(event));
  }
}

/** Plays the signals of a lesson along its media. */
export class BvSignalPlayer extends PlayerRequests {
  constructor(client: BusClient) {
    super(client);
    client.invokeEmitOn.onClient(SignalPlayerIpcEvent.RETURN_DATA, (answer: PlayerAnswer) => {
      if (!this.pendingAnswers.settle(answer))
        console.log('BvSignalPlayer:', answer.type, '没有对应的 resolve！！！');
    });
  }

  update = (time: number) => this.send(SignalPlayerIpcEvent.UPDATE, time);
  seek = (time: number) => this.send(SignalPlayerIpcEvent.SEEK, time);
  signTimeSync = (timeStamp: number, createTime: number, ntpOffset: number) =>
    this.send(SignalPlayerIpcEvent.SYNC_MEDIA_TIMESTAMP, { timeStamp, createTime, ntpOffset });
  getAllSignals = () => this.request<unknown[]>(SignalPlayerIpcEvent.GET_DATA);
  getVideoThumbnail = () => this.request<unknown>(SignalPlayerIpcEvent.GET_VIDEO_THUMBNAIL);
}

interface PlayResult {
  status: 0 | 1;
  errmsg?: string;
  data?: object;
}

/** The player of a lesson without a teacher. */
export class AiSignalPlayer extends PlayerRequests {
  private readonly errorListeners: ((error: unknown) => void)[] = [];

  constructor(client: BusClient) {
    super(client);
    client.invokeEmitOn.onClient(AISignalPlayerIpcEvent.RETURN_DATA, (answer: PlayerAnswer) =>
      this.receive(answer),
    );
  }

  getAllSignals = () => this.request<unknown[]>(AISignalPlayerIpcEvent.AI_GET_SIGNALIST);
  getRoomContainers = () => this.request<unknown>(AISignalPlayerIpcEvent.AI_GET_ROOM_CONTAINER);
  getMenuList = () => this.request<unknown>(AISignalPlayerIpcEvent.AI_GET_MENU_LIST);
  getVideoThumbnail = () => this.request<unknown>(AISignalPlayerIpcEvent.AI_GET_VIDEO_THUMBNAIL);
  onContainerError = (listener: (error: unknown) => void): void => void this.errorListeners.push(listener);

  /** One at a time: a call during another one is refused. The next call is sent, even if the first has no answer yet. */
  playAction = (action?: { action?: 'send' | 'close'; data?: object }): Promise<PlayResult> | undefined => {
    if (!action?.action || !action.data) {
      console.log('AI_PLAY_ACTION 参数错误', action);
      return undefined;
    }
    console.log('AI_PLAY_ACTION start', JSON.stringify(action));
    if (this.isPlaying) {
      console.log('AI_PLAY_ACTION resolve last playAction');
      this.isPlaying = false;
      return Promise.resolve({ status: 1, errmsg: '当前有尚未处理的action', data: {} });
    }
    this.isPlaying = true;
    const event = AISignalPlayerIpcEvent.AI_PLAY_ACTION;
    return this.pendingAnswers
      .awaitAnswer<object>(event, () => this.send(event, { ...action }))
      .then(data => ({ status: 0, ...data }));
  };
  private isPlaying = false;

  private receive(answer: PlayerAnswer): void {
    const { type, data } = answer;
    if (type === AISignalPlayerIpcEvent.AI_CONTAINER_ERROR_CB) {
      for (const listener of this.errorListeners) listener(data);
      return;
    }
    if (type === AISignalPlayerIpcEvent.AI_PLAY_ACTION) {
      console.log('收到AI_PLAY_ACTION的返回数据', JSON.stringify(data));
      this.isPlaying = false;
    }
    if (!this.pendingAnswers.settle(answer)) console.log(type, '没有对应的resolve！！！');
  }
}

type SignalListener = (signal: never) => void;
/** All listeners of the page by signal number, whichever object has registered them. */
const signalListeners = new Map<number, SignalListener[]>();

/** Classroom signals by their numbers. */
export class BvSignalManager {
  constructor(private readonly client: BusClient) {
    client.invokeEmitOn.onClient(SignalManagerIpcEvent.CALL_EVENT, ({ cbKey, data }) => {
      for (const listener of [...(signalListeners.get(cbKey) ?? [])]) {
        try {
          listener(data as never);
        } catch (error) {
          console.error('信令管理：信令回调出错', error);
        }
      }
    });
  }

  /** Courseware has its signal numbers as text. */
  signRegister = (signo: number | string, listener: SignalListener): SignalListener => {
    const signalNumber = Number(signo);
    const listeners = signalListeners.get(signalNumber) ?? [];
    signalListeners.set(signalNumber, [...listeners, listener]);
    if (listeners.length === 0) this.send(SignalManagerIpcEvent.REGISTER_EVENT, signalNumber);
    return listener;
  };

  /** Ends every listener of the number. */
  signUnregister = (signo: number | string): void => {
    signalListeners.delete(Number(signo));
    this.send(SignalManagerIpcEvent.UNREGISTER_EVENT, Number(signo));
  };

  getCbs = () => signalListeners;

  private send(event: string, cbKey: number): void {
    const { __container__: containerType, __containerId__: containerID } = this.client;
    this.client.invokeEmitOn.emit(event, { cbKey, containerType, containerID }, TO_MAIN_PROCESS);
  }
}

interface CloseAnswer {
  cbKey: number;
  errstr?: string;
  data: unknown;
}

/** Resets or ends a container. */
export class BvContainerManager {
  private nextKey = 0;
  private readonly pendingCloses = new Map<number, (answer: CloseAnswer) => void>();

  constructor(private readonly client: BusClient) {
    client.invokeEmitOn.onClient(ContainerManagerIpcEvent.RETURN, (answer: CloseAnswer) => {
      const settle = this.pendingCloses.get(answer.cbKey);
      this.pendingCloses.delete(answer.cbKey);
      if (settle) settle(answer);
      else console.warn('未找到对应回调handler');
    });
  }

  close = (options: { name: string; type: number }): Promise<unknown> => {
    const cbKey = this.nextKey++;
    return new Promise((resolve, reject) => {
      this.pendingCloses.set(cbKey, ({ errstr, data }) => (errstr ? reject(errstr) : resolve(data)));
      this.client.invokeEmitOn.emit(
        ContainerManagerIpcEvent.ENSURE_CLOSE,
        { cbKey, data: options },
        TO_MAIN_PROCESS,
      );
    });
  };
}
