import { IpcLog } from '../../base/log/logger';
import { beforeClassContainerManager } from '../../home/exercise';
import { serve } from '../../network/serve-channels';
import { messages } from '../../shell';
import type { Unsubscribe } from '../../shell/types';
import { beforeClassRequests } from '../../vocabulary/contracts/before-class-views';
import { listAssets, readFileForPage } from './package-files';
import { proxyForm, proxyRequest } from './requests-for-pages';

const { 'PC_BEFORECLASS_V2:hookFinished': hookFinished, ...utilities } = beforeClassRequests;

/** For the views over the home page. */
class BeforeClassBVHybrid {
  private stopHookReports: Unsubscribe | undefined;
  private stopUtilities: Unsubscribe | undefined;

  init(): void {
    this.stopHookReports ??= serve(
      messages,
      { 'PC_BEFORECLASS_V2:hookFinished': hookFinished },
      {
        'PC_BEFORECLASS_V2:hookFinished': ({ page }, report = {}) => {
          IpcLog.info('call hookFinished ', report);
          beforeClassContainerManager._callHookFinished(page, report);
          return true;
        },
      },
    );
    this.stopUtilities ??= serve(messages, utilities, {
      'PC_BEFORECLASS_V2:AssetsCheck': (_event, path) => listAssets(path),
      'PC_BEFORECLASS_V2:HttpRequest': (event, form) => proxyForm(event, 'HttpRequest', form),
      'PC_BEFORECLASS_V2:CoreHttpRequest': (event, request) => proxyRequest(event, request),
      'PC_BEFORECLASS_V2:FileReader': (_event, file) => readFileForPage('FileReader', file),
    });
  }

  /** Takes no more reports of hooks until the next `init`. The views can still read files and send requests. */
  destroy(): void {
    this.stopHookReports?.();
    this.stopHookReports = undefined;
  }
}

export const beforeClassBVHybrid = new BeforeClassBVHybrid();
