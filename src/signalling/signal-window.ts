/** The part of a classroom's window that signals need: messages from its pages, and messages to them. */
export interface SignalWindow {
  /** Returns a function that removes the listener. */
  onMainMessage(listener: (name: string, data: unknown, source: SignalSource) => unknown): () => void;
  send2RenderProcess(event: string, data: unknown, target: ViewTarget): void;
  /** To the window's own page. */
  send2BWRenderProcess(event: string, data: unknown, target?: ViewTarget): void;
}

/** The page that has sent a message. */
export interface SignalSource {
  sourceID: number;
  sourceContainer: string;
}

export interface ViewTarget {
  targetId: number;
  targetType: string;
}
