import type { EngineSession } from '../engine/session';
import type { Page } from '../types';

/** Who made a request; the windows know it, the network context asks. */
export interface RequestingFrame {
  page: Page;
  /** The frame is the page's own, not one nested in it. */
  isMainFrame: boolean;
  /** In the engine's form. */
  url: string;
}

/** What the network context needs of windows and views. */
export interface PageFinder {
  /** `session` is the one that reported the request: a view's first document is reported by its window's. */
  findFrame(frameId: string, session: EngineSession): RequestingFrame | null;
  /** The frame is a window's host page, which no page may navigate away. */
  isHostFrame(frameId: string): boolean;
  /** A page tried to navigate its window's host page; nothing has been loaded. */
  hostNavigationRefused?(frameId: string, url: string): void;
}

/** A request to a host that the shell answers from memory: host pages, blocking messages. */
export interface ReservedRequest {
  url: URL;
  method: string;
  headers: Record<string, string>;
  body: string;
  frameId: string;
  session: EngineSession;
}
export interface ReservedAnswer {
  status?: number;
  headers?: Record<string, string>;
  body: string | Uint8Array;
}
export type ReservedHandler = (request: ReservedRequest) => Promise<ReservedAnswer> | ReservedAnswer;
