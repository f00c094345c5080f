/** Makes MP4 of pieces, for browsers that take nothing else. The library for it is large, so only these load it. */
import { PIECE_CONVERTER } from '../../../config/pages';

export class PieceConverter {
  private worker: Worker | undefined;

  /** Converts one piece at a time. Resolves to null if the piece can't be converted. */
  convert(packets: Uint8Array<ArrayBuffer>): Promise<ArrayBuffer | null> {
    this.worker ??= new Worker(PIECE_CONVERTER, { type: 'module' });
    const { worker } = this;
    return new Promise(resolve => {
      worker.onmessage = ({ data }) => resolve(data);
      worker.onerror = () => resolve(null);
      worker.postMessage(packets);
    });
  }

  end(): void {
    this.worker?.terminate();
    this.worker = undefined;
  }
}
