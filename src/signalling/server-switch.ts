import { inBackground } from '../base/log/background';
import { SocketServiceLog } from '../base/log/logger';
import { isObject } from '../base/tools/type-guards';
import { runtimeConfig } from '../config';
import { type Clock, Timer } from './clock';
import { type Connection, type ConnectionParameters, readSettings } from './connection-settings';
import type { IdcConfig, LongConnSign } from './protocol';

const identityOf = ({ wssHost, wssPort, idcTag }: Partial<IdcConfig>) => ({
  wss: `${wssHost}:${wssPort}`,
  idcTag,
});

/** Asks from time to time whether the class has moved to other servers. */
export class ServerSwitch {
  private readonly timer: Timer;

  constructor(
    private readonly connection: Connection,
    private readonly parameters: ConnectionParameters,
    clock: Clock,
    private readonly isDown: () => boolean,
    private readonly onMoved: (sign: LongConnSign) => void,
  ) {
    this.timer = new Timer(clock);
  }

  start(): void {
    const { atsAddr, atsTimerInterval } = this.connection.settings.idcConfig;
    if (!atsAddr || !(Number(atsTimerInterval) > 0)) return;
    this.timer.start(Number(atsTimerInterval), () => {
      inBackground('ats', this.query(atsAddr));
      this.start();
    });
  }

  stop(): void {
    SocketServiceLog.info('stopAtsTimer');
    this.timer.stop();
  }

  private async query(atsAddr: string): Promise<void> {
    const record = this.collectConnectionFacts();
    SocketServiceLog.info('query atsAddr:', record);
    try {
      const answer = await this.connection.post(atsAddr, JSON.stringify(record));
      SocketServiceLog.info('new ats config:', answer);
      if (isObject(answer) && answer.err_no === 0) this.reportIfMoved(JSON.parse(String(answer.data)));
    } catch (error) {
      SocketServiceLog.error('ats 配置获取失败', (error as Error).message);
    }
  }

  private collectConnectionFacts() {
    const { lessonId, uid, liveRoomId, streamId } = this.parameters;
    return {
      cmdno: this.isDown() ? 3 : 2,
      product: this.connection.settings.product,
      lcsversion: 7,
      protoVersion: 1,
      token: this.connection.settings.connSign,
      lessonid: Number(lessonId),
      os: runtimeConfig.appOs,
      uid: Number(uid),
      liveRoomId,
      streamid: streamId,
    };
  }

  /** Reports a move if `sign` names other servers than the current ones. Throws when its addresses are unusable. */
  private reportIfMoved(sign: LongConnSign): void {
    const oldServers = identityOf(this.connection.settings.idcConfig);
    const { scsUrl, idcConfig } = readSettings(sign);
    const newServers = identityOf(idcConfig);
    if (!scsUrl || (oldServers.wss === newServers.wss && oldServers.idcTag === newServers.idcTag)) return;
    SocketServiceLog.info(`oldWSS:${oldServers.wss} nowWSS:${newServers.wss}`);
    SocketServiceLog.info(`oldIdcTag:${oldServers.idcTag} newIdcTag:${newServers.idcTag}`);
    SocketServiceLog.info('checkAtsConfig:', sign);
    SocketServiceLog.info('长连接切换');
    this.onMoved(sign);
  }
}
