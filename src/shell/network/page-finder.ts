import type { EngineSession } from '../engine/session';
import type { Page, RequestingFrame } from '../types';
import type { OpenFrames } from './open-frames';
import type { SentForm } from './sent-form';

/** The page and the frame that have made a request. The windows know them, and the network context asks. */
export interface Requester {
  /** Null when the page has been closed but still sends requests. */
  page: Page | null;
  /**
   * With addresses in the engine's form. What `findRequester` returns has only the pages around the frame as `otherUrls`, the
   * nearest first.
   */
  frame: RequestingFrame;
}

/** What the network context needs of windows and views. */
export interface PageFinder {
  readonly frames: OpenFrames;
  /**
   * `session` is the one that reported the request: for a view's first document, that of its window. `documentUrl` is set
   * when the request is for the frame's next document, and is that document's address.
   */
  findRequester(frameId: string, session: EngineSession, documentUrl?: string): Requester | null;
  /** The frame is a window's own, where nothing but the host page may be. */
  isHostFrame(frameId: string): boolean;
  isHostPage(url: string): boolean;
  /** Another frame of the window has gone back, and the engine takes this one along. */
  goesBackWithOtherFrame(frameId: string): boolean;
  /** Called when the frame's next document has arrived. Resolves when it may replace the last one. */
  onDocumentArrives(frameId: string): Promise<void>;
  /** Sends a nested frame's form to the address, and shows the answer in the page around it, if the frame may do that. */
  navigateTop(session: EngineSession, frameId: string, url: string, form: SentForm): void;
}

/** A request to a reserved host, which the shell answers itself. */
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
