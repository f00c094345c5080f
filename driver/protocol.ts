/** What the driven client answers to whoever started it, over the channel between the two processes. */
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
  windows(): WindowSummary[];
  run(page: number, code: string): unknown;
  /** Clicks the middle of the first element that matches, as a hand would: whatever lies above it gets the click. */
  click(page: number, selector: string): void;
  type(page: number, selector: string, text: string): void;
  /** Presses "Z" or "Enter" where the keyboard is, with the other keys held. */
  press(page: number, key: string, ...held: HeldKey[]): void;
  /** Carries the first element that matches to the middle of the other. */
  drag(page: number, selector: string, target: string): void;
  photograph(window: number, file: string): void;
  /** Ends the page's process. */
  crash(page: number): void;
  crashBrowser(): void;
  /** As the cross of a window's frame does. */
  close(window: number): void;
  scene(name: keyof Scenes, args: unknown[]): unknown;
  quit(): void;
}

export type Command = {
  [K in keyof Commands]: { id: number; name: K; args: Parameters<Commands[K]> };
}[keyof Commands];

export type Report =
  | { id: number; result?: unknown; error?: string }
  /** A lifecycle announcement, at milliseconds since the client's process began. */
  | { announced: string; at: number };
