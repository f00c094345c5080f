/** Plug-in actions that one page asks of another: the part that the home window and classrooms have in common. */
import { messageOf } from '../../base/tools/failures';

export type ActionCallback = (result: unknown) => void;
export type PluginAction = (action: string, params?: unknown, callback?: ActionCallback) => unknown;

/** Carries out an action for another page, by this page's own `h5PluginAction`. An action may answer more than once. */
export function runPluginAction(
  page: { h5PluginAction?: PluginAction },
  { action, params }: { action: string; params: unknown },
  callback: ActionCallback,
): void {
  try {
    page.h5PluginAction!(action, params, result => {
      console.log('HACK_H5Plugin_CB_EVENT : ', action);
      callback(result);
    });
  } catch (error) {
    console.warn('__hookHybridSDK： window.h5PluginAction 执行错误 =>', messageOf(error));
  }
}
