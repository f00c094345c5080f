import type { PagePort } from '../../shell/page';
import { channelOfPageEvent, TargetType } from '../../vocabulary/channels';
import type {
  EmitEnvelope,
  EmitOptions,
  sharedPageMessages,
} from '../../vocabulary/contracts/first-generation';
import type { TypedPort } from './typed-port';

/** Identifies the sender of an event to its receivers. */
export interface ContainerIdentity {
  __container__: string;
  __containerId__: number | undefined;
}

export const TO_MAIN_PROCESS: EmitOptions = { targetType: TargetType.MAINPROCESS };

type EventListener = (data: unknown, extInfo: object) => void;

/**
 * Listens to an event from the client and from other pages. Events of pages come on a channel of their own, so that no
 * page can pose as the client.
 */
export function subscribeToEvent(subscribe: (channel: string) => () => void, eventName: string): () => void {
  const unsubscribes = [eventName, channelOfPageEvent(eventName)].map(subscribe);
  return () => {
    for (const unsubscribe of unsubscribes) unsubscribe();
  };
}

/** The page's end of the event bus: events of one name in both directions. */
export class DacetClientEmitOn {
  constructor(
    private readonly port: Pick<TypedPort<typeof sharedPageMessages>, 'send'> & Pick<PagePort, 'on'>,
    private readonly sender: ContainerIdentity,
  ) {}

  /** `options` may be the target's name alone. */
  emit(eventName: string, data?: unknown, options: string | EmitOptions = {}): void {
    console.log('DacetClientEmitOn emit eventName: ', eventName);
    const target = typeof options === 'string' ? { targetName: options } : options;
    const envelope: EmitEnvelope = {
      eventName,
      data,
      options: {
        ...target,
        _sourceID: this.sender.__containerId__,
        _sourceContainer: this.sender.__container__,
      },
    };
    try {
      this.port.send('DACETEmit', envelope);
    } catch (error) {
      console.error('DacetClientEmitOn emit', error, eventName);
    }
  }

  on(eventName: string, listener: EventListener): () => void {
    return subscribeToEvent(channel => this.onClient(channel, listener), eventName);
  }

  /** Hears only what the client itself announces. */
  onClient(eventName: string, listener: EventListener): () => void {
    return this.port.on(eventName, (data, extInfo) => listener(data, { ...extInfo }));
  }
}
