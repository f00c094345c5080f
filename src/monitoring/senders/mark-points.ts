import { messageOf } from '../../base/tools/failures';
export type MarkProcessor = (kind: string, data: unknown) => void;

/** Passes each mark that a page sends to the processor that is registered for its kind. */
export class MarkPointService {
  private readonly processors = new Map<string, MarkProcessor>();

  registry(kind: string, processor: MarkProcessor): void {
    this.processors.set(kind, processor);
  }

  unRegistry(kind: string): void {
    this.processors.delete(kind);
  }

  removeAllRegister(): void {
    this.processors.clear();
  }

  handleMarkPoint(kind: string, data: unknown): void {
    try {
      this.processors.get(kind)?.(kind, data);
    } catch (error) {
      console.log(`[${kind}] - mark point error: ${messageOf(error)}`);
    }
  }
}

export const markPointInstance = new MarkPointService();
