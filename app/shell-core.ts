import { join } from 'node:path';
import { ppapiHandle } from '../src/base/files/pepper-plugins';
import { reportToTrial } from '../src/base/files/program-trial';
import { inBackground } from '../src/base/log/background';
import { APPInitLog } from '../src/base/log/logger';
import { idleStateCheck } from '../src/base/tools/idle-state';
import { APP_LOG_PATH, endpoints, studentAppConfig } from '../src/config';
import { sessionHandle, setDefaultTips } from '../src/home/session-cookies';
import { windowAdapter } from '../src/home/window-adapter';
import { protocolManager } from '../src/network/schemes/protocol-manager';
import { application, network } from '../src/shell';
import { TIPS } from '../src/vocabulary';
import { setupCommandLine } from './engine-switches';
import { ShellEventHandle } from './shell-events';

/** The client's contact with the desktop shell as a whole: one instance, set-up, quit. */
export class ShellCore {
  /**
   * Calls `run` when this is the only running client. A second one ends at once, and the first one gets its arguments.
   */
  _whenLockCheck(run: () => void, onError?: (error: unknown) => void): void {
    try {
      if (this._getLockStatus()) run();
      else {
        reportToTrial('excused');
        this._exit();
      }
    } catch (error) {
      console.error(error);
      onError?.(error);
    }
  }

  /** What has to be in place before the shell starts. The engine waits for the promise. */
  async _bootstrap(): Promise<void> {
    setupCommandLine();
    inBackground('plug-in description', ppapiHandle.createPPAPIJson());
    application.setAsDefaultProtocolClient(studentAppConfig._get('appUrlScheme'));
    const whenSchemesReady = protocolManager._bootstrap();
    this.setDnsAndNetLog();
    this._initShellAppEvent();
    await whenSchemesReady;
  }

  _initShellAppEvent(): void {
    new ShellEventHandle()._bootstrap();
    const tips = studentAppConfig._get('tips');
    if (tips) sessionHandle.updateCookie(`${TIPS}=${tips}`);
    application.setAppUserModelId(studentAppConfig._get('appTitle'));
  }

  _initShellWhenReady(): void {
    idleStateCheck._bootstrap();
    inBackground('test marker cookie', setDefaultTips());
  }

  /** From here on a second start reaches the home window. */
  _initShellBiz(): void {
    application.on('second-instance', argv => windowAdapter.beforeClassSecondInstance(argv));
  }

  /** The client starts again once this instance has ended. */
  _relaunch(options?: { args?: string[] }): void {
    application.relaunch(options);
  }

  _quit(): void {
    application.quit();
  }

  /** Ends the client at once, without the events of a quit. */
  _exit(): void {
    application.exit();
  }

  _getLockStatus(): boolean {
    return application.requestSingleInstanceLock();
  }

  /** The engine reads both settings only when it starts. */
  private setDnsAndNetLog(): void {
    network.setSecureDns('automatic', [endpoints.dnsResolver]);
    if (!studentAppConfig._get('enableNetLog')) return;
    const netLogPath = join(APP_LOG_PATH, 'netlog.json');
    APPInitLog.info(`_startNetLog, ${netLogPath}`);
    network.startNetLog(netLogPath);
  }
}

export const shellCore = new ShellCore();
