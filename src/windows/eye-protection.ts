import { IpcLog } from '../base/log/logger';
import type { Page, Unsubscribe } from '../shell/types';

export const DEFAULT_RGB = '202,239,209';
const DEFAULT_FADE_SECONDS = 2;

/** Pages whose tint is on, by id, each with a function that removes the listeners which keep the tint over reloads. */
const eyeProtectionMap = new Map<number, Unsubscribe>();

/** Lays a soft colour over the page. Clicks pass through it. */
export async function openMode(page: Page, tint?: string, seconds?: number): Promise<void> {
  if (eyeProtectionMap.has(page.id)) return;
  const show = () =>
    page
      .executeJavaScript(showTintScript(tint, seconds), true)
      .catch((error: Error) => IpcLog.error(`openMode ${error.message}`));
  const unsubscribers = [
    page.on('did-finish-load', () => void show()),
    page.on('destroyed', () => void stopKeepingTint(page.id)),
  ];
  eyeProtectionMap.set(page.id, () => {
    for (const unsubscribe of unsubscribers) unsubscribe();
  });
  await show();
}

export async function closeMode(page: Page): Promise<void> {
  if (!stopKeepingTint(page.id)) return;
  await page
    .executeJavaScript(hideTintScript(), true)
    .catch((error: Error) => IpcLog.error(`closeMode ${error.message}`));
}

function stopKeepingTint(id: number): boolean {
  eyeProtectionMap.get(id)?.();
  return eyeProtectionMap.delete(id);
}

/** The script that shows the tint. An invalid colour is replaced by the default one. */
export function showTintScript(tint = DEFAULT_RGB, seconds = DEFAULT_FADE_SECONDS): string {
  const style = tintStyle(isColor(tint) ? tint : DEFAULT_RGB, Number(seconds) || DEFAULT_FADE_SECONDS);
  return `(() => {
  const element = (id, tag, parent, before) =>
    document.getElementById(id) ?? parent.insertBefore(Object.assign(document.createElement(tag), { id }), before);
  element('injectStyle', 'style', document.head, null).textContent = ${JSON.stringify(style)};
  element('eyeProtection', 'div', document.body, document.body.firstChild).className = 'eye-open';
})()`;
}

export function hideTintScript(): string {
  return `document.getElementById('eyeProtection')?.setAttribute('class', 'eye-close')`;
}

function isColor(text: string): boolean {
  const parts = String(text).split(',');
  return parts.length === 3 && parts.every(part => /^\s*\d{1,3}\s*$/.test(part) && Number(part) <= 255);
}

function tintStyle(rgb: string, seconds: number): string {
  return `#eyeProtection { position: fixed; inset: 0; z-index: 99999; pointer-events: none; opacity: 0; background: rgb(${rgb}); }
#eyeProtection.eye-open { animation: eye-open ${seconds}s linear forwards; }
#eyeProtection.eye-close { animation: eye-close ${seconds}s linear forwards; }
@keyframes eye-open { from { opacity: 0; } to { opacity: 0.3; } }
@keyframes eye-close { from { opacity: 0.3; } to { opacity: 0; } }`;
}
