import type { EngineSession } from '../engine/session';
import type { Page, RequestingFrame } from '../types';

/** Who made a request; the windows know it, the network context asks. */
export interface Asker {
  /** None when it has been closed, and has still something to say. */
  page: Page | null;
  /** With addresses in the engine's form. */
  frame: RequestingFrame;
}

/** What the network context needs of windows and views. */
export interface PageFinder {
  /** Addresses of pages that have left the frame a moment ago, and after that time, in the engine's form. */
  justLeft(frameId: string, after?: number): string[];
  /**
   * `session` is the one that reported the request: a view's first document is reported by its window's. `goesTo` is the
   * address of a document for the frame.
   */
  findAsker(frameId: string, session: EngineSession, goesTo?: string): Asker | null;
  /** The frame is a window's own, where nothing but the host page may be. */
  isHostFrame(frameId: string): boolean;
  isHostPage(url: string): boolean;
  /** A server has answered the frame's request by sending it to an address of the client's own. */
  sentOn(frameId: string, by: string, to: string): void;
}

/** A request to a host that the shell answers from memory: host pages, blocking messages. */
export interface ReservedRequest {
  url: URL;
  method: string;
  headers: Record<string, string>;
  frameId: string;
  session: EngineSession;
}
export interface ReservedAnswer {
  status?: number;
  headers?: Record<string, string>;
  body: string | Uint8Array;
}
export type ReservedHandler = (request: ReservedRequest) => Promise<ReservedAnswer> | ReservedAnswer;
