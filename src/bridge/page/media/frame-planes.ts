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
  private interleavedBytes: Bytes = new Uint8Array(0);
  private canvas: OffscreenCanvas | undefined;

  constructor(private readonly video: HTMLVideoElement) {}

  async copy(): Promise<Planes> {
    const frame = new VideoFrame(this.video);
    try {
      const { width, height } = frame.visibleRect!;
      if (frame.format === 'I420') {
        this.bytes = resize(this.bytes, frame.allocationSize());
        await frame.copyTo(this.bytes);
      } else if (frame.format === 'NV12') {
        // Where the graphics card decodes, both colours share a plane.
        this.interleavedBytes = resize(this.interleavedBytes, frame.allocationSize());
        await frame.copyTo(this.interleavedBytes);
        this.bytes = resize(this.bytes, this.interleavedBytes.length);
        separateColours(this.interleavedBytes, this.bytes, width * height);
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
    this.bytes = resize(this.bytes, width * height * 1.5);
    writePlanes(context.getImageData(0, 0, width, height).data, width, height, this.bytes);
  }
}

const resize = (memory: Bytes, size: number): Bytes =>
  memory.length === size ? memory : new Uint8Array(size);

function separateColours(interleavedBytes: Uint8Array, planes: Uint8Array, ySize: number): void {
  planes.set(interleavedBytes.subarray(0, ySize));
  const colourSize = (interleavedBytes.length - ySize) / 2;
  for (let i = 0; i < colourSize; i++) {
    planes[ySize + i] = interleavedBytes[ySize + 2 * i]!;
    planes[ySize + colourSize + i] = interleavedBytes[ySize + 2 * i + 1]!;
  }
}

function writePlanes(rgba: Uint8ClampedArray, width: number, height: number, planes: Uint8Array): void {
  const pixelCount = width * height;
  let colourIndex = pixelCount;
  for (let pixel = 0; pixel < pixelCount; pixel++) {
    const r = rgba[4 * pixel]!;
    const g = rgba[4 * pixel + 1]!;
    const b = rgba[4 * pixel + 2]!;
    planes[pixel] = 16 + 0.257 * r + 0.504 * g + 0.098 * b;
    if (pixel & 1 || Math.floor(pixel / width) & 1) continue;
    planes[colourIndex] = 128 - 0.148 * r - 0.291 * g + 0.439 * b;
    planes[pixelCount / 4 + colourIndex] = 128 + 0.439 * r - 0.368 * g - 0.071 * b;
    colourIndex++;
  }
}
