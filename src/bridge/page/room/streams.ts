/** Page methods that get messages for as long as the page lives, and methods that wait for no answer. */
import type { PagePort } from '../../../shell/page';
import type { NamesOf } from '../../../vocabulary/contracts/channel';
import type {
  HookReport,
  roomMessages,
  systemRequests,
} from '../../../vocabulary/contracts/second-generation';
import type { TypedPort } from '../typed-port';
import { createUniqueTimestamp } from '../unique-timestamp';
import type { IpcFunc } from './event-bus';

// biome-ignore lint/suspicious/noExplicitAny: each stream has its own data
type Listener = (data: any) => void;

const TO_MAIN_PROCESS = { targetName: 'mainProcess' };

export function createStreams(
  streams: Pick<TypedPort<typeof roomMessages>, 'send' | 'on'>,
  room: Pick<TypedPort<typeof systemRequests>, 'request'>,
  port: Pick<PagePort, 'send' | 'request' | 'on'>,
  bus: IpcFunc,
) {
  const listen = (channel: NamesOf<typeof roomMessages, 'message'>, listener: Listener) => {
    streams.on(channel, data => listener(data));
  };
  /** Returns the function that stops the download. */
  const createDownloadMethod =
    (channel: 'EV2Courseware2' | 'EV2CoursewareAI') => async (data: unknown, listener: Listener) => {
      const uuid = createUniqueTimestamp();
      streams.send(channel, { data, uuid });
      listen(channel, listener);
      return () => streams.send(channel, { action: 'stop', uuid });
    };
  let hasSubscribedToContainers = false;

  return {
    downloadLecture: createDownloadMethod('EV2Courseware2'),
    courseware: createDownloadMethod('EV2Courseware2'),
    coursewareAI: createDownloadMethod('EV2CoursewareAI'),
    startIdleDownload(settings?: object | Listener, listener?: Listener): void {
      const hasOnlyListener = typeof settings === 'function';
      streams.send('EV2StartIdleDownload', hasOnlyListener ? {} : (settings ?? {}));
      const progressListener = hasOnlyListener ? (settings as Listener) : listener;
      if (progressListener) listen('EV2StartIdleDownload', progressListener);
    },
    generalGetFile(folder: { path: string }, listener: Listener): void {
      streams.send('EV2GeneralGetFile', folder);
      listen('EV2GeneralGetFile', listener);
    },
    beforeBwClose(listener: () => void): void {
      streams.send('EV2BeforeBwClose');
      listen('EV2BeforeBwClose', listener);
    },
    watchSignalContainerChange(listener: Listener): void {
      if (!hasSubscribedToContainers) streams.send('EV2ContainerPeriod');
      console.log(hasSubscribedToContainers ? 'has bind' : 'bind done');
      hasSubscribedToContainers = true;
      listen('EV2ContainerPeriod', listener);
    },
    notice(listener: (text: string) => void): void {
      streams.send('EV2Notice');
      listen('EV2Notice', listener);
    },

    /** Hears the messages of the running lesson. The listener may answer them; `lectureRenderUpdate` sends others. */
    lectureUpdate(listener: (data: unknown, reply: (data: unknown) => void) => void): void {
      bus.onClient('MainUpdate2RoomRender', data =>
        listener(data, answer => bus.emit('RoomRenderUpdate2Main', answer, TO_MAIN_PROCESS)),
      );
    },
    lectureRenderUpdate: (data: unknown) => bus.emit('RoomRenderUpdate2Main', data, TO_MAIN_PROCESS),

    hookFinished(report: HookReport): void {
      ignoreFailure(room.request('hookFinished', report));
    },
    recoverFinished(): void {
      ignoreFailure(room.request('recoverFinished'));
    },
    // Pages call these two, but nobody in the client listens. So their channels are in no table.
    registerContainerConfig(config: unknown): void {
      ignoreFailure(port.request('EV2RegisterContainerConfig', config));
    },
    EV2ReadyPage(data: unknown, listener: Listener): void {
      port.send('EV2ReadyPage', data);
      port.on('EV2ReadyPage', listener);
    },
  };
}

/** Ignores the failure of a request, because the page doesn't wait for its answer. */
function ignoreFailure(answer: Promise<unknown>): void {
  answer.catch(() => {});
}
