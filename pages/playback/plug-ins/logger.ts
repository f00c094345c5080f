/** The page's own records. The client keeps what its pages write to their console. */
import type { PlugIn } from './plug-in';

export const logger: PlugIn = () => {
  let uid = '';
  return (message: string) => {
    const { method, parameters } = JSON.parse(message);
    if (method === 'setUid') ({ uid } = parameters);
    if (method === 'log') console.log('[playback]', uid, JSON.stringify(parameters));
  };
};
