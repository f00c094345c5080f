import type { PagePort } from '../../shell/page';
import { BEFORE_EVENT_NAME } from '../../vocabulary/views';

/** The web pages that lie over the home page. */
export const createBeforeClassViews = (port: Pick<PagePort, 'send'>) => ({
  /** Closes them all. */
  closeBV: () => port.send(BEFORE_EVENT_NAME.CLOSE_BV),
});
