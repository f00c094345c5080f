/** Not for a page, but for its audio thread. Pages load this script by the path that `getProcessorFile` returns. */
import { registerVolumeMeter } from '../page/media/volume-meter';

registerVolumeMeter();
