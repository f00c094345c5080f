import { globalEventHub, IAppGlobalEventEnumV2 } from '../src/base/events/lifecycle-hub';
import { APPInitLog } from '../src/base/log/logger';
import { appState, STATE } from '../src/base/store/state-hub';
import { appManager } from '../src/classroom';
import { runtimeConfig } from '../src/config';
import { apmTool } from '../src/monitoring/senders/apm';
import { application, power } from '../src/shell';
import type { ProcessGoneDetails } from '../src/shell/types';
import { IAPMToolPointName } from '../src/vocabulary';
import { recoverFromLostBrowser } from './fatal-error';

/** Announces on the lifecycle hub what the shell tells of the application, the machine and its processes. */
export class ShellEventHandle {
  _bootstrap(): void {
    this.announceApplicationEvents();
    this.announcePowerEvents();
    this.reportLostProcesses();
    globalEventHub.on(IAppGlobalEventEnumV2.CATCH_ERROR_METHOD, ({ method, message }) => {
      const uid = appState.getState(STATE.USER.UID);
      apmTool._log2APMV2({ point: IAPMToolPointName.CATCH_ERROR_METHOD, method, message, uid });
    });
    logUnhandledFailures();
  }

  private announceApplicationEvents(): void {
    const hub = globalEventHub;
    application.once('ready', () => {
      hub.emit(IAppGlobalEventEnumV2.APP_READY);
      if (runtimeConfig.envType === 'Release') application.setMenu(null);
    });
    application.on('before-quit', event => hub.emit(IAppGlobalEventEnumV2.APP_BEFORE_QUIT, event));
    application.on('will-quit', event => hub.emit(IAppGlobalEventEnumV2.APP_WILL_QUIT, event));
    application.on('quit', exitCode => hub.emit(IAppGlobalEventEnumV2.APP_QUIT, exitCode));
    application.on('activate', () => hub.emit(IAppGlobalEventEnumV2.ACTIVATE));
    application.on('certificate-error', (...failure) =>
      hub.emit(IAppGlobalEventEnumV2.APP_CERTIFICATE_ERROR, ...failure),
    );
  }

  private announcePowerEvents(): void {
    power.on('lock-screen', () => globalEventHub.emit(IAppGlobalEventEnumV2.APP_LOCK_SCREEN, true));
    power.on('unlock-screen', () => globalEventHub.emit(IAppGlobalEventEnumV2.APP_UNLOCK_SCREEN, true));
    power.on('suspend', () => globalEventHub.emit(IAppGlobalEventEnumV2.APP_SUSPEND, true));
    power.on('resume', () => globalEventHub.emit(IAppGlobalEventEnumV2.APP_RESUME, true));
  }

  private reportLostProcesses(): void {
    application.on('child-process-gone', details => {
      APPInitLog.error('child process-gone', details);
      if (details.type === 'Browser' && recoverFromLostBrowser()) appManager.rememberClass();
      globalEventHub.emit(IAppGlobalEventEnumV2.CHILD_PROCESS_GONE, details);
      reportCrash('child-process-gone', details);
    });
    application.on('page-process-gone', (page, details) => {
      APPInitLog.error('render process-gone', `${page.kind} - ${page.title} - `, details);
      globalEventHub.emit(IAppGlobalEventEnumV2.RENDER_PROCESS_GONE, page, details);
      reportCrash('render-process-gone', details);
    });
  }
}

function reportCrash(type: string, { reason }: ProcessGoneDetails): void {
  apmTool._log2APMV2({ point: IAPMToolPointName.ROOM_CRASH, type, reason });
}

/** The client goes on after a failure that nobody has handled. */
function logUnhandledFailures(): void {
  process.on('uncaughtException', error => {
    APPInitLog.error(`Caught exception: ${error?.stack ?? error}`);
  });
  process.on('unhandledRejection', reason => {
    APPInitLog.error(`unhandledRejection: ${describeRejection(reason)}`);
  });
}

function describeRejection(reason: unknown): string {
  if (!reason) return 'No error object provided';
  if (reason instanceof Error) return reason.stack ?? reason.message;
  if (typeof reason === 'string') return reason;
  try {
    return JSON.stringify(reason, null, 2);
  } catch {
    return 'Failed to stringify error object';
  }
}
