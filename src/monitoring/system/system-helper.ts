import { CheckNetworkLog, SystemInfoLog } from '../../base/log/logger';
import { failureText, messageOf } from '../../base/tools/failures';
import { apis } from '../../config';
import { application, desktop } from '../../shell';
import { MAX_RETRY_COUNTER } from '../../vocabulary';
import { measureCpuShare } from './machine';
import { checkSites } from './network-check';

export class SystemHelper {
  /** Number of failed checks. A successful check doesn't reset it. */
  private checkNetworkCounter = 0;
  /** The query that is under way. */
  private volumeQuery: Promise<number | null> | undefined;

  constructor(
    private readonly sites: readonly string[] = apis.CHECK_NETWORK_SITES,
    private readonly isOnline = () => application.isOnline(),
  ) {}

  /** 0 when the output is muted, else 0 to 100; 0 where the system does not tell. */
  async getAudioVolume(): Promise<number> {
    return (await this.queryVolume()) ?? 0;
  }

  /** As `getAudioVolume`, but null where the system doesn't tell the volume. */
  queryVolume(): Promise<number | null> {
    // Each answer takes a program of the system, and courseware can ask without end.
    this.volumeQuery ??= this.readVolume().finally(() => {
      this.volumeQuery = undefined;
    });
    return this.volumeQuery;
  }

  private async readVolume(): Promise<number | null> {
    if (!desktop.has('volume')) return null;
    try {
      return (await desktop.volume.isMuted()) ? 0 : await desktop.volume.get();
    } catch (error) {
      SystemInfoLog.error('getAudioVolume', messageOf(error));
      return null;
    }
  }

  /** 0 mutes the output and leaves its level as it is. */
  async setAudioVolume(volume?: number): Promise<void> {
    if (volume === undefined || volume === null) return;
    try {
      if (volume === 0) {
        await desktop.volume.setMuted(true);
      } else {
        if (await desktop.volume.isMuted()) await desktop.volume.setMuted(false);
        await desktop.volume.set(volume);
      }
      SystemInfoLog.info(`设置设备音量为: ${volume}`);
    } catch (error) {
      SystemInfoLog.error(`设置设备音量失败: ${failureText(error)}`);
    }
  }

  /** Per cent of the whole system, over one second. */
  async getCpuUsage(): Promise<number> {
    return (await measureCpuShare()) * 100;
  }

  /**
   * True when a site answers; otherwise it is what the shell says. The check after four failed ones ignores the sites,
   * returns what the shell says, and resets the counter.
   */
  async checkNetWork(): Promise<boolean> {
    const isOnline = this.isOnline();
    const hasAnswered = await this.checkNetWorkAsHttp();
    if (this.checkNetworkCounter > MAX_RETRY_COUNTER) {
      this.checkNetworkCounter = 0;
      return isOnline;
    }
    if (hasAnswered) return true;
    this.checkNetworkCounter++;
    return isOnline;
  }

  checkNetWorkAsHttp(): Promise<boolean> {
    return checkSites(this.sites, checks => {
      const totalMs = checks.reduce((sum, check) => sum + check.ms, 0);
      const failedCount = checks.filter(check => !check.ok).length;
      CheckNetworkLog.info(
        failedCount === checks.length
          ? `HTTP检测 ${failedCount}次检测不在线,总计耗时: ${totalMs.toFixed(2)}ms`
          : `${checks.length}个接口总耗时 ${totalMs.toFixed(2)}ms, 接口请求平均耗时:${totalMs / checks.length}ms`,
      );
    });
  }
}

export const systemHelper = new SystemHelper();
