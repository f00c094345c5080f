import { normalize } from 'node:path';
import { isTrusted, logRefusal } from '../../network/trusted-senders';
import { desktop } from '../../shell';
import type { MessageEvent } from '../../shell/types';

/** Frames within a page may show the student a web page too; files and other addresses can start programs. */
function mayOpen(event: MessageEvent, target: string): boolean {
  if (/^https?:\/\//i.test(target) || isTrusted(event)) return true;
  logRefusal('open', event);
  return false;
}

/** A web address opens in the browser, a file or folder with its own application. */
export async function openTarget(event: MessageEvent, target: string, webAddress: RegExp): Promise<void> {
  if (!mayOpen(event, target)) return;
  if (webAddress.test(target)) await desktop.openExternal(target);
  else await desktop.openPath(normalize(target));
}

/** As above, but a file is shown in its folder. */
export async function showTarget(event: MessageEvent, target: string, webAddress: RegExp): Promise<void> {
  if (!mayOpen(event, target)) return;
  if (webAddress.test(target)) await desktop.openExternal(target);
  else desktop.showItemInFolder(normalize(target));
}
