/** The video's picture as its brightness, followed by two planes of colour at half the size. */
export interface Planes {
  width: number;
  height: number;
  /** Overwritten by the next picture. */
  bytes: Uint8Array;
}

type Bytes = Uint8Array<ArrayBuffer>;

/** Copies a video's frames. All frames use the same memory, because new memory takes longer than the copy itself. */
export class FramePlanes {
  private bytes: Bytes = new Uint8Array(0);
  /** A frame whose colours share a plane. */
  private mixed: Bytes = new Uint8Array(0);
  private canvas: OffscreenCanvas | undefined;

  constructor(private readonly video: HTMLVideoElement) {}

  async copy(): Promise<Planes> {
    const frame = new VideoFrame(this.video);
    try {
      const { width, height } = frame.visibleRect!;
      if (frame.format === 'I420') {
        this.bytes = sized(this.bytes, frame.allocationSize());
        await frame.copyTo(this.bytes);
      } else if (frame.format === 'NV12') {
        // Where the graphics card decodes, both colours share a plane.
        this.mixed = sized(this.mixed, frame.allocationSize());
        await frame.copyTo(this.mixed);
        this.bytes = sized(this.bytes, this.mixed.length);
        separateColours(this.mixed, this.bytes, width * height);
      } else this.draw(frame, width & ~1, height & ~1);
      return { width, height, bytes: this.bytes };
    } finally {
      frame.close();
    }
  }

  /** For formats whose planes can't be read: the picture is drawn, and its pixels are converted. */
  private draw(frame: VideoFrame, width: number, height: number): void {
    if (this.canvas?.width !== width || this.canvas.height !== height) {
      this.canvas = new OffscreenCanvas(width, height);
    }
    const context = this.canvas.getContext('2d', { willReadFrequently: true })!;
    context.drawImage(frame, 0, 0);
    this.bytes = sized(this.bytes, width * height * 1.5);
    toPlanes(context.getImageData(0, 0, width, height).data, width, height, this.bytes);
  }
}

const sized = (memory: Bytes, size: number): Bytes =>
  memory.length === size ? memory : new Uint8Array(size);

function separateColours(mixed: Uint8Array, planes: Uint8Array, ySize: number): void {
  planes.set(mixed.subarray(0, ySize));
  const colours = (mixed.length - ySize) / 2;
  for (let at = 0; at < colours; at++) {
    planes[ySize + at] = mixed[ySize + 2 * at]!;
    planes[ySize + colours + at] = mixed[ySize + 2 * at + 1]!;
  }
}

function toPlanes(rgba: Uint8ClampedArray, width: number, height: number, planes: Uint8Array): void {
  const size = width * height;
  let half = size;
  for (let at = 0; at < size; at++) {
    const r = rgba[4 * at]!;
    const g = rgba[4 * at + 1]!;
    const b = rgba[4 * at + 2]!;
    planes[at] = 16 + 0.257 * r + 0.504 * g + 0.098 * b;
    if (at & 1 || Math.floor(at / width) & 1) continue;
    planes[half] = 128 - 0.148 * r - 0.291 * g + 0.439 * b;
    planes[size / 4 + half] = 128 + 0.439 * r - 0.368 * g - 0.071 * b;
    half++;
  }
}
