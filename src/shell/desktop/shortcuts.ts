import { randomBytes } from 'node:crypto';
import type { Engine } from '../engine/session';
import { scriptOf } from '../tools/script-of';
import type { Unsubscribe } from '../types';

/** A pressed key as the page's keyboard event describes it. */
export interface KeyPress {
  key: string;
  code: string;
  control: boolean;
  command: boolean;
  alt: boolean;
  shift: boolean;
}

/**
 * Whether the pressed key matches an accelerator like "CommandOrControl+Shift+Z". Letter case and the order of the
 * parts don't matter.
 */
export function isPressed(accelerator: string, press: KeyPress, platform = process.platform): boolean {
  const parts = accelerator.split('+').map(part => part.trim().toLowerCase());
  const key = parts.pop() ?? '';
  const isMac = platform === 'darwin';
  const hasCommandOrControl = parts.some(part => part === 'commandorcontrol' || part === 'cmdorctrl');
  const has = (...names: string[]) => parts.some(part => names.includes(part));
  return (
    press.control === (has('control', 'ctrl') || (hasCommandOrControl && !isMac)) &&
    press.command === (has('command', 'cmd', 'super', 'meta') || (hasCommandOrControl && isMac)) &&
    press.alt === has('alt', 'option') &&
    press.shift === has('shift') &&
    // The code stays the same when Shift or a Chinese input method changes the letter.
    [press.key.toLowerCase(), press.code.replace(/^(Key|Digit)/, '').toLowerCase()].includes(key)
  );
}

/**
 * Shortcuts within the client's own windows. Every page reports function keys, and keys that are pressed with a
 * modifier.
 */
export class Shortcuts {
  private shortcuts: { accelerator: string; run: () => void }[] = [];
  private readonly bindingName = `key${randomBytes(8).toString('hex')}`;

  register(accelerator: string, run: () => void): Unsubscribe {
    const shortcut = { accelerator, run };
    this.shortcuts.push(shortcut);
    return () => {
      this.shortcuts = this.shortcuts.filter(other => other !== shortcut);
    };
  }

  attach(engine: Engine): void {
    const source = scriptOf(reportKeys, this.bindingName);
    engine.onSession(async session => {
      if (session.target.type !== 'page' && session.target.type !== 'iframe') return;
      session.on('Runtime.bindingCalled', ({ name, payload }) => {
        if (name === this.bindingName) this.runMatching(JSON.parse(payload));
      });
      await Promise.all([
        session.send('Runtime.addBinding', { name: this.bindingName }),
        session.send('Page.addScriptToEvaluateOnNewDocument', { source }),
      ]);
    });
  }

  runMatching(press: KeyPress): void {
    for (const { accelerator, run } of this.shortcuts) if (isPressed(accelerator, press)) run();
  }
}

/** Runs in pages. */
function reportKeys(bindingName: string): void {
  const scope = globalThis as unknown as Record<string, (text: string) => void>;
  const report = scope[bindingName];
  delete scope[bindingName];
  const { stringify } = JSON;
  const listener = (event: KeyboardEvent) => {
    const { key, code, ctrlKey, metaKey, altKey, shiftKey, isTrusted, repeat } = event;
    if (!isTrusted || repeat || !(ctrlKey || metaKey || altKey || /^F\d+$/.test(key))) return;
    report?.(stringify({ key, code, control: ctrlKey, command: metaKey, alt: altKey, shift: shiftKey }));
  };
  addEventListener('keydown', listener, true);
}
