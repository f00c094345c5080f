import { inBackground } from '../base/log/background';
import { SocketServiceLog } from '../base/log/logger';
import type { ConnectionServices } from './connection-settings';

/** Remembers how far a student has come in the messages of a class, for each data centre. */
export class MessageVersions {
  constructor(
    private readonly connectID: string,
    private readonly services: Pick<ConnectionServices, 'store' | 'saveToRegistry'>,
    private readonly regCacheID = '',
  ) {}

  /** 1, the beginning, when nothing usable is stored. */
  getMsgVerID(idcTag: string): number {
    try {
      const version = Number.parseInt(String(this.services.store.get(this.keyOf(idcTag))), 10);
      if (version > 0) return version;
    } catch (error) {
      SocketServiceLog.error('getMsgVerID error', error);
      return 1;
    }
    SocketServiceLog.info('getMsgVerID error', 'nothing stored');
    return 1;
  }

  cacheMsgVerID(idcTag: string, version: number): void {
    try {
      SocketServiceLog.debug('cacheMsgVerID', version);
      this.services.store.set(this.keyOf(idcTag), version);
    } catch (error) {
      SocketServiceLog.error('cache msgVer error', (error as Error).message);
    }
  }

  save2Reg(idcTag: string, version: number): void {
    inBackground('cache msgVer', this.services.saveToRegistry(`${this.regCacheID}_${idcTag}`, version));
  }

  private keyOf(idcTag: string): string {
    return `${this.connectID}_${idcTag}`;
  }
}
