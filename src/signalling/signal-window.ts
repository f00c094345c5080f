/** What signals need of a classroom's window: word from its pages, and a way to them. */
export interface SignalWindow {
  /** Answers how to stop listening. */
  onMainMessage(listener: (name: string, data: unknown, source: SignalSource) => unknown): () => void;
  send2RenderProcess(event: string, data: unknown, target: ViewTarget): void;
  /** To the window's own page. */
  send2BWRenderProcess(event: string, data: unknown, target?: ViewTarget): void;
}

/** The page that has sent it. */
export interface SignalSource {
  sourceID: number;
  sourceContainer: string;
}

export interface ViewTarget {
  targetId: number;
  targetType: string;
}
