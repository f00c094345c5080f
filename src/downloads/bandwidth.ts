import { Events } from '../vocabulary/emitter';

/**
 * A class needs the whole bandwidth. Downloads that nobody waits for pause while it is reserved, and go on afterwards.
 */
class Bandwidth extends Events<{ reserved: []; released: [] }> {
  isReserved = false;

  reserve(): void {
    if (this.isReserved) return;
    this.isReserved = true;
    this.emit('reserved');
  }

  /** Also emits if nothing was reserved: the hot update stops for a downloaded lesson, too, and begins anew then. */
  release(): void {
    this.isReserved = false;
    this.emit('released');
  }
}

export const bandwidth = new Bandwidth();
