import type { GrowingText } from './text-pieces';

/** More is announced by a page that means no good, or takes the heap. Bytes. */
const LONGEST = 256 * 1024 * 1024;
const BEYOND_LATIN = /[^\0-\xff]/;

/**
 * A text that grows outside of the runtime's heap. In it a text of many pieces is copied once more by the first who
 * reads it, into memory that the system has to find at that moment, while all pages wait. Nearly all that is long is
 * coded data; letters beyond Latin take the heap.
 */
export class LongText implements GrowingText {
  private text = '';
  private bytes = Buffer.alloc(0);
  private end = 0;

  begin(length: number): void {
    this.text = '';
    this.end = 0;
    this.bytes = Buffer.allocUnsafeSlow(length > 0 && length <= LONGEST ? length : 0);
  }

  add(text: string): void {
    const fits = text.length <= this.bytes.length - this.end;
    if (fits && !BEYOND_LATIN.test(text)) {
      this.end += this.bytes.write(text, this.end, 'latin1');
      return;
    }
    this.text += this.bytes.toString('latin1', 0, this.end) + text;
    this.end = 0;
  }

  take(): string {
    const whole = this.text + this.bytes.toString('latin1', 0, this.end);
    this.begin(0);
    return whole;
  }
}
