/**
 * The bridge scripts' side of the shell. The shell puts the port in place before a bridge script runs and takes it
 * away before the page's own first script, so only bridge scripts can import this module.
 */
import type { Transferable, Unsubscribe } from './types';

export interface PagePort {
  readonly pageId: number;
  /** The window that shows the page when the script starts; a view's host window. */
  readonly windowId: number;
  /** False in frames nested in the page. Tells view roots from nested frames, which `window.top` cannot. */
  readonly isRootFrame: boolean;
  /** What the main process has given this script for this load. */
  readonly startValues: Record<string, Transferable>;
  /** One way; throws when a value cannot be copied. */
  send(channel: string, ...args: Transferable[]): void;
  request(channel: string, ...args: Transferable[]): Promise<Transferable>;
  /** Blocks the page until the main process has answered. */
  requestSync(channel: string, ...args: Transferable[]): Transferable;
  on(channel: string, listener: (...args: Transferable[]) => void): Unsubscribe;
}

export const PORT_GLOBAL = '__velmoraPort';

export const port = (globalThis as unknown as Record<string, PagePort>)[PORT_GLOBAL]!;
