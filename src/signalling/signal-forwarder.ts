import { inBackground } from '../base/log/background';
import { SocketTestLog } from '../base/log/logger';
import { isObject } from '../base/tools/type-guards';
import type { ClassSignal } from '../vocabulary';
import type { ConnectionServices } from './connection-settings';

export interface ForwarderSettings {
  isOn: boolean;
  /** Of this computer; without one nothing is sent. */
  serial?: string;
  address: string;
}

/** Sends a copy of the class's signals to the collector of the in-house classroom tests. Off everywhere else. */
export class UlmoTest {
  private settings: ForwarderSettings = { isOn: false, address: '' };

  constructor(
    private readonly readSettings: () => ForwarderSettings,
    private readonly request: ConnectionServices['request'],
  ) {}

  _bootstrap(): void {
    this.settings = this.readSettings();
    SocketTestLog.info(`Ulmo自动化测试：${this.settings.isOn ? '开启' : '关闭'}`);
  }

  /** Adds this computer's serial number to the signals, and sends them in the background. */
  _sendData(signals: ClassSignal[]): void {
    const { isOn, serial, address } = this.settings;
    if (!isOn || !serial || !address || signals.length === 0) return;
    for (const signal of signals) signal.device_id = serial;
    inBackground('ulmo send', this.post(address, JSON.stringify(signals)));
  }

  private async post(address: string, text: string): Promise<void> {
    const body = new FormData();
    body.set('msgData', text);
    SocketTestLog.info('ulmo 请求body postdata=', text);
    try {
      const answer = await (await this.request(address, { method: 'POST', body })).json();
      if (!isObject(answer) || answer.errNo !== 0) SocketTestLog.error('ulmo 请求错误', answer);
    } catch (error) {
      SocketTestLog.error('ulmo 请求失败', error);
    }
  }
}
