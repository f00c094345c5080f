import { SignalManagerLog } from '../base/log/logger';

type Listener = (text: string) => void;

/** Passes short texts for the student to the pages that listen, for example that the connection is lost. */
export class SignalNotices {
  private readonly listeners = new Set<Listener>();

  /** Returns a function that removes the listener. */
  onAction(listener: Listener): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  notify(text: string): void {
    for (const listener of this.listeners) {
      try {
        listener(text);
      } catch (error) {
        SignalManagerLog.error('filterMsgIdByInteractId', error);
      }
    }
  }
}
