/** The commands to a driven client and its reports, over the channel to the process that started it. */
import type { Rectangle } from '../src/shell/types';
import type { HeldKey } from './input';
import type { Scenes } from './scenes';

export interface PageSummary {
  id: number;
  url: string;
  title: string;
  isLoading: boolean;
}

export interface WindowSummary extends PageSummary {
  isVisible: boolean;
  bounds: Rectangle;
  /** Bottom first. */
  views: (PageSummary & { bounds: Rectangle; isVisible: boolean })[];
}

export interface Commands {
  listWindows(): WindowSummary[];
  run(pageId: number, code: string): unknown;
  /** Clicks the middle of the first element that matches. As with a real click, an element above it gets it instead. */
  click(pageId: number, selector: string): void;
  /** Does the same with a finger. */
  tap(pageId: number, selector: string): void;
  type(pageId: number, selector: string, text: string): void;
  /** Presses a key such as "Z" or "Enter" for the element that has the focus, with the other keys held. */
  press(pageId: number, key: string, ...heldKeys: HeldKey[]): void;
  /** Drags the first element that matches `selector` to the middle of the first one that matches `targetSelector`. */
  drag(pageId: number, selector: string, targetSelector: string): void;
  photograph(windowId: number, path: string): void;
  /** Makes the page's process crash. */
  crash(pageId: number): void;
  crashBrowser(): void;
  /** Closes a window as the cross of its frame does. */
  close(windowId: number): void;
  scene(name: keyof Scenes, args: unknown[]): unknown;
  quit(): void;
}

export type Command = {
  [K in keyof Commands]: { id: number; name: K; args: Parameters<Commands[K]> };
}[keyof Commands];

export type Report =
  | { id: number; result?: unknown; error?: string }
  /** A lifecycle announcement. `uptimeMs`: since the client's process began. */
  | { announced: string; uptimeMs: number };
