/** Hands records to the app around the page, if the app can send them along with its own. */
import { recordOf } from '../../native/record-of';
import { statsConsole } from '../console';
import { type Fields, hasValue, isRecord } from '../records';

type AnswerHandler = (answer: unknown) => void;
type SendAction = (action: string, params: Fields, onAnswer: AnswerHandler) => unknown;

/** Sends actions to the app around the page. Without such an app `onAnswer` is never called. */
export interface NativeChannel {
  hybrid: SendAction;
  postMessageHybrid: SendAction;
}

const LOG_ACTION = 'qelTrackerStatisticsAction';

/** Fields whose values are left out for the app, because it fills them in itself. */
const NATIVE_DROPPED_FIELDS = new Set(
  (
    'name time act tag sid seq ts ht paid un eventAction operator appVer sysVer display model network ' +
    'v i fr sz c aid av l_ad l'
  ).split(' '),
);

export class NativeLog {
  /** True once the app has said that it takes records. */
  canLogWithAppFlag = false;

  constructor(private readonly channel: NativeChannel) {}

  /** Asks the app whether it takes records. Without an app the promise stays pending. */
  canLogWithApp(): Promise<boolean> {
    statsConsole.log('try canlogWithApp call');
    return new Promise(resolve => {
      const onAnswer = (answer: unknown) => {
        this.canLogWithAppFlag = isRecord(answer) && Boolean(answer.isSuc);
        resolve(this.canLogWithAppFlag);
      };
      try {
        // `remove` keeps the handler registered after the first answer, because the app may change its answer later.
        this.channel.hybrid(LOG_ACTION, {}, Object.assign(onAnswer, { remove() {} }));
      } catch (error) {
        console.error('canLogWithApp调用失败', error);
      }
    });
  }

  send(record: Fields): Promise<void> {
    const fields = Object.entries(record).filter(
      ([name, value]) => !(NATIVE_DROPPED_FIELDS.has(name) && hasValue(value)),
    );
    const message = {
      event: record.name,
      actionType: record.act || 'view',
      params: recordOf(fields),
    };
    statsConsole.log('h5随端', message);
    return new Promise(resolve => {
      try {
        this.channel.hybrid(LOG_ACTION, message, () => resolve());
      } catch (error) {
        console.error('h5随端上报失败', error);
      }
    });
  }
}
