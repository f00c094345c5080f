/**
 * No buffer is allocated for a longer text, since a hostile page may announce any length; such a text grows on
 * the heap.
 */
const MAX_BUFFER_BYTES = 256 * 1024 * 1024;
const BEYOND_LATIN = /[^\0-\xff]/;

/**
 * A text that grows in a buffer outside of the runtime's heap. On the heap, a string of many pieces is copied into
 * newly allocated memory when it is first read, and all pages wait meanwhile. Nearly all long texts are encoded
 * binary data; one with letters beyond Latin-1 grows on the heap after all.
 */
export class GrowingText {
  private text = '';
  private bytes = Buffer.alloc(0);
  private byteCount = 0;

  private maxLength = 0;

  /** `getMaxLength` returns how many letters the next text may have. When it grows longer, what has come is dropped. */
  constructor(private readonly getMaxLength = () => Number.POSITIVE_INFINITY) {}

  /** Begins a new text, and forgets the last one. */
  begin(length: number): void {
    this.text = '';
    this.byteCount = 0;
    this.maxLength = this.getMaxLength();
    const fits = length > 0 && length <= Math.min(MAX_BUFFER_BYTES, this.maxLength);
    this.bytes = Buffer.allocUnsafeSlow(fits ? length : 0);
  }

  add(text: string): void {
    if (this.text.length + this.byteCount + text.length > this.maxLength) {
      this.begin(0);
      return;
    }
    const fits = text.length <= this.bytes.length - this.byteCount;
    if (fits && !BEYOND_LATIN.test(text)) {
      this.byteCount += this.bytes.write(text, this.byteCount, 'latin1');
      return;
    }
    this.text += this.bytes.toString('latin1', 0, this.byteCount) + text;
    this.byteCount = 0;
  }

  take(): string {
    const text = this.text + this.bytes.toString('latin1', 0, this.byteCount);
    this.begin(0);
    return text;
  }
}
