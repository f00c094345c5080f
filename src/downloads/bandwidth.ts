import { Events } from '../vocabulary/emitter';

/**
 * A class needs the whole bandwidth. Downloads that nobody waits for pause while it is reserved, and go on afterwards.
 */
class Bandwidth extends Events<{ reserved: []; released: [] }> {
  isReserved = false;
  /** When the last class has given the bandwidth back. */
  releasedAt = 0;

  reserve(): void {
    if (this.isReserved) return;
    this.isReserved = true;
    this.emit('reserved');
  }

  /** Also emits if nothing was reserved: the hot update stops for a downloaded lesson, too, and begins anew then. */
  release(): void {
    if (this.isReserved) this.releasedAt = Date.now();
    this.isReserved = false;
    this.emit('released');
  }
}

export const bandwidth = new Bandwidth();
