import type { WindowMode } from './host';

type ModeEvent =
  'minimize' | 'restore' | 'maximize' | 'unmaximize' | 'enter-full-screen' | 'leave-full-screen';

/** A window's modes: minimised covers full screen, which covers maximised. What was covered comes back. */
export class WindowModes {
  private isMinimized = false;
  /** Who has asked for full screen. */
  fullScreenFor: 'client' | 'page' | null = null;
  private isMaximized = false;

  constructor(mode: WindowMode) {
    this.enter(mode, 'client');
  }

  get current(): WindowMode {
    return this.isMinimized ? 'minimized' : this.unminimized;
  }

  /** The mode that the window has, or will have when it is no longer minimised. */
  get unminimized(): WindowMode {
    if (this.fullScreenFor) return 'fullscreen';
    return this.isMaximized ? 'maximized' : 'normal';
  }

  /** The mode to which `restore` leads. */
  get restoredMode(): WindowMode {
    if (this.isMinimized) return this.unminimized;
    return this.fullScreenFor && this.isMaximized ? 'maximized' : 'normal';
  }

  /** Takes up a new mode and returns the events to announce. */
  enter(mode: WindowMode, requester: 'client' | 'page'): ModeEvent[] {
    const oldMode = this.current;
    if (mode === oldMode) return [];
    this.isMinimized = mode === 'minimized';
    if (mode === 'fullscreen') this.fullScreenFor ??= requester;
    else if (!this.isMinimized) {
      this.fullScreenFor = null;
      this.isMaximized = mode === 'maximized';
    }
    return listEventsBetween(oldMode, mode);
  }
}

function listEventsBetween(before: WindowMode, after: WindowMode): ModeEvent[] {
  const events: ModeEvent[] = [];
  if (before === 'minimized') events.push('restore');
  if (before === 'fullscreen') events.push('leave-full-screen');
  if (before === 'maximized' && after !== 'minimized') events.push('unmaximize');
  if (after === 'minimized') events.push('minimize');
  if (after === 'maximized' && before !== 'minimized') events.push('maximize');
  if (after === 'fullscreen') events.push('enter-full-screen');
  return events;
}
