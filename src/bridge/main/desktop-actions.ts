import { normalize } from 'node:path';
import { mayCall } from '../../network/rights';
import { desktop } from '../../shell';
import type { MessageEvent } from '../../shell/types';

const WEB_ADDRESS = /^https?:\/\//i;

/** The least time between two web pages that courseware opens. Without it, courseware could open them without end. */
const OPENING_INTERVAL_MS = 1000;
let lastOpenedAt = Number.NEGATIVE_INFINITY;

/**
 * Any frame may open a web page now and then. Several at once need the right "acting", as do files and other addresses,
 * which can start programs.
 */
function mayOpen(event: MessageEvent, target: string): boolean {
  const isSingleWebPage = WEB_ADDRESS.test(target) && performance.now() - lastOpenedAt > OPENING_INTERVAL_MS;
  if (!isSingleWebPage && !mayCall({ action: 'acting' }, 'open', event)) return false;
  lastOpenedAt = performance.now();
  return true;
}

/** A web address opens in the browser, a file or folder with its own application. */
export async function openTarget(event: MessageEvent, target: string, webPattern: RegExp): Promise<void> {
  if (!mayOpen(event, target)) return;
  if (WEB_ADDRESS.test(target) || webPattern.test(target)) await desktop.openExternal(target);
  else await desktop.openPath(normalize(target));
}

/** A web address opens in the browser, a file is shown in its folder. */
export async function showTarget(event: MessageEvent, target: string, webPattern: RegExp): Promise<void> {
  if (!mayOpen(event, target)) return;
  if (WEB_ADDRESS.test(target) || webPattern.test(target)) await desktop.openExternal(target);
  else desktop.showItemInFolder(normalize(target));
}
