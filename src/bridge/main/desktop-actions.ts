import { normalize } from 'node:path';
import { mayAsk } from '../../network/rights';
import { desktop } from '../../shell';
import type { MessageEvent } from '../../shell/types';

/** Any frame may open a web page. Files and other addresses can start programs, so they need the right "acting". */
const mayOpen = (event: MessageEvent, target: string): boolean =>
  /^https?:\/\//i.test(target) || mayAsk({ action: 'acting' }, 'open', event);

/** A web address opens in the browser, a file or folder with its own application. */
export async function openTarget(event: MessageEvent, target: string, webAddress: RegExp): Promise<void> {
  if (!mayOpen(event, target)) return;
  if (webAddress.test(target)) await desktop.openExternal(target);
  else await desktop.openPath(normalize(target));
}

/** A web address opens in the browser, a file is shown in its folder. */
export async function showTarget(event: MessageEvent, target: string, webAddress: RegExp): Promise<void> {
  if (!mayOpen(event, target)) return;
  if (webAddress.test(target)) await desktop.openExternal(target);
  else desktop.showItemInFolder(normalize(target));
}
