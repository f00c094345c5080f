import type { GrowingText } from './text-pieces';

/**
 * Bytes. No buffer is allocated for a longer text, since a hostile page may announce any length; such a text grows on
 * the heap.
 */
const LONGEST = 256 * 1024 * 1024;
const BEYOND_LATIN = /[^\0-\xff]/;

/**
 * A text that grows in a buffer outside of the runtime's heap. On the heap, a string of many pieces is copied into
 * newly allocated memory when it is first read, and all pages wait meanwhile. Nearly all long texts are encoded
 * binary data; one with letters beyond Latin-1 grows on the heap after all.
 */
export class LongText implements GrowingText {
  private text = '';
  private bytes = Buffer.alloc(0);
  private end = 0;

  private longest = 0;

  /** `limit` returns how many letters the next text may have. What has come of a longer one is dropped. */
  constructor(private readonly limit = () => Number.POSITIVE_INFINITY) {}

  begin(length: number): void {
    this.text = '';
    this.end = 0;
    this.longest = this.limit();
    const fits = length > 0 && length <= Math.min(LONGEST, this.longest);
    this.bytes = Buffer.allocUnsafeSlow(fits ? length : 0);
  }

  add(text: string): void {
    if (this.text.length + this.end + text.length > this.longest) {
      this.begin(0);
      return;
    }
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
