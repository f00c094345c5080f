import type { hostWindowMessages } from '../../vocabulary/contracts/first-generation';
import type { TypedPort } from './typed-port';

/** The web pages that lie over the home page. */
export const createBeforeClassViews = (port: Pick<TypedPort<typeof hostWindowMessages>, 'send'>) => ({
  /** Closes them all. */
  closeBV: () => port.send('CLOSE_BV'),
});
