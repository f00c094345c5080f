import type { EngineRecord, EngineSession } from '../engine/session';
import type { Page, RequestingFrame } from '../types';

/** The page and the frame that have made a request. The windows know them, and the network context asks. */
export interface Asker {
  /** Null when the page has been closed but still sends requests. */
  page: Page | null;
  /** With addresses in the engine's form. */
  frame: RequestingFrame;
}

/** A form that a nested frame has sent to the page around it. */
export interface SentForm {
  url: string;
  headers: Record<string, string>;
  body: Buffer;
  /** The address of the page that has sent it. If one around that is a stranger's, the address of that one. */
  sender: string;
}

/** What the network context needs of windows and views. */
export interface PageFinder {
  /**
   * Addresses, in the engine's form, of the pages that have left the frame within the last seconds, and later than
   * `after`.
   */
  justLeft(frameId: string, after?: number): string[];
  /**
   * `session` is the one that reported the request: for a view's first document, that of its window. `goesTo` is set
   * when the request is for the frame's next document, and is that document's address.
   */
  findAsker(frameId: string, session: EngineSession, goesTo?: string): Asker | null;
  /** The frame is a window's own, where nothing but the host page may be. */
  isHostFrame(frameId: string): boolean;
  isHostPage(url: string): boolean;
  /** Another frame of the window has gone back, and the engine takes this one along. */
  isTakenBack(frameId: string): boolean;
  /** Called when the frame's next document has arrived. Resolves when it may replace the last one. */
  documentArrives(frameId: string): Promise<void>;
  /**
   * Takes a form that a nested frame sends to the page around it, and loads the answer there. False for all other
   * requests.
   */
  takeForTop(session: EngineSession, frameId: string, event: EngineRecord): boolean;
  /** The form with which the frame asks for its next document, if it asks for this address. Returned only once. */
  takeForm(frameId: string, url: string): SentForm | undefined;
  /** Notes that a server has redirected the frame to an address of the client's own schemes. */
  sentOn(frameId: string, by: string, to: string): void;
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
