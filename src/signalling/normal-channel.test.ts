import { expect, test } from 'vitest';
import type { ClassSignal } from '../vocabulary';
import type { Connection } from './connection-settings';
import type { MessageVersions } from './message-version';
import { NormalChannel } from './normal-channel';

test.each([false, true])(
  'a message that is pushed without a version while a pull is open arrives after the answer; the connection breaks: %s',
  breaks => {
    const heard: ClassSignal[] = [];
    const connection = {
      settings: {},
      sendSocket() {},
      listeners: { onMsg: (signals: ClassSignal[]) => heard.push(...signals), onSignalReceived() {} },
    } as unknown as Connection;
    const channel = new NormalChannel(
      connection,
      { cacheMsgVerID() {} } as unknown as MessageVersions,
      () => 0,
    );
    channel.socketPull();
    channel.onPushed({ msg_list: [{ sig_no: 2 }] });
    if (breaks) channel.startAnew();
    channel.onPulled({ cur_ver_id: 2, msg_list: [{ sig_no: 1 }] }, 'the answer');
    expect(heard.map(({ sig_no }) => sig_no)).toEqual([1, 2]);
  },
);
