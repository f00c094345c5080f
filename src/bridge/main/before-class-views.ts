import { IpcLog } from '../../base/log/logger';
import { beforeClassContainerManager } from '../../home/exercise';
import { serve } from '../../network/serve-channels';
import type { Messages } from '../../shell/types';
import { beforeClassRequests } from '../../vocabulary/contracts/before-class-views';
import { listAssets, readForPage } from './package-files';
import { proxyForm, proxyRequest } from './requests-for-pages';

/** For the views over the home page. */
export function serveBeforeClassViews(messages: Pick<Messages, 'handle'>): void {
  serve(messages, beforeClassRequests, {
    'PC_BEFORECLASS_V2:hookFinished': ({ page }, report = {}) => {
      IpcLog.info('call hookFinished ', report);
      beforeClassContainerManager._callHookFinished(page, report);
      return true;
    },
    'PC_BEFORECLASS_V2:AssetsCheck': (_event, path) => listAssets(path),
    'PC_BEFORECLASS_V2:HttpRequest': (event, form) => proxyForm(event, 'HttpRequest', form),
    'PC_BEFORECLASS_V2:CoreHttpRequest': (event, request) => proxyRequest(event, request),
    'PC_BEFORECLASS_V2:FileReader': (_event, file) => readForPage('FileReader', file),
  });
}
