import type { ProcessGoneDetails, Unsubscribe } from '../types';
import type { Engine } from './session';
import type { X11Desktop } from './x11-desktop';

/** What the application hands over when it starts the engine. */
export interface EngineOptions {
  /** The browser's own folder; belongs to this client alone while it runs. */
  profileFolder: string;
  /** The client's switches, without dashes; "" for one without a value. Lists are joined with the shell's own. */
  switches: ReadonlyMap<string, string>;
  /** Merged into the profile's "Default/Preferences" and "Local State" before the browser reads them. */
  preferences: Record<string, unknown>;
  localState: Record<string, unknown>;
}

export interface RunningEngine extends Engine {
  readonly pid: number;
  /** True without a display; windows are there all the same and can be photographed. */
  readonly isHeadless: boolean;
  /** The address of the page that fills each of its windows. */
  readonly hostAddress: string;
  /** The shell's own connection to the X11 display that shows the engine's windows; null where there is none. */
  readonly whenX11Ready: Promise<X11Desktop | null>;
  /** Ends the browser in good order, so that cookies and storage are kept; settled when its process has gone. */
  close(): Promise<void>;
  /** Ends the browser's processes at once. */
  kill(): void;
  /** Calls the listener once, when the browser's process has ended for whatever reason. */
  onGone(listener: (details: ProcessGoneDetails) => void): Unsubscribe;
}

export type StartEngine = (options: EngineOptions) => Promise<RunningEngine>;
