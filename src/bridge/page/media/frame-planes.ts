/** The video's picture as its brightness, followed by two planes of colour at half the size. */
export interface Planes {
  width: number;
  height: number;
  /** Overwritten by the next picture. */
  bytes: Uint8Array;
}

export class FramePlanes {
  private bytes = new Uint8Array(0);

  constructor(private readonly video: HTMLVideoElement) {}

  async copy(): Promise<Planes> {
    const frame = new VideoFrame(this.video);
    try {
      const { width, height } = frame.visibleRect!;
      if (frame.format === 'I420') {
        await frame.copyTo(this.room(frame.allocationSize()));
      } else if (frame.format === 'NV12') {
        // Where the graphics card decodes, both colours share a plane.
        const mixed = new Uint8Array(frame.allocationSize());
        await frame.copyTo(mixed);
        separateColours(mixed, this.room(mixed.length), width * height);
      } else this.bytes = drawnPlanes(frame, width & ~1, height & ~1);
      return { width, height, bytes: this.bytes };
    } finally {
      frame.close();
    }
  }

  private room(size: number): Uint8Array<ArrayBuffer> {
    if (this.bytes.length !== size) this.bytes = new Uint8Array(size);
    return this.bytes;
  }
}

function separateColours(mixed: Uint8Array, planes: Uint8Array, ySize: number): void {
  planes.set(mixed.subarray(0, ySize));
  const colours = (mixed.length - ySize) / 2;
  for (let at = 0; at < colours; at++) {
    planes[ySize + at] = mixed[ySize + 2 * at]!;
    planes[ySize + colours + at] = mixed[ySize + 2 * at + 1]!;
  }
}

/** For formats whose planes can't be read: the picture is drawn, and its pixels are converted. */
function drawnPlanes(frame: VideoFrame, width: number, height: number): Uint8Array<ArrayBuffer> {
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true })!;
  context.drawImage(frame, 0, 0);
  return toPlanes(context.getImageData(0, 0, width, height).data, width, height);
}

function toPlanes(rgba: Uint8ClampedArray, width: number, height: number): Uint8Array<ArrayBuffer> {
  const size = width * height;
  const planes = new Uint8Array(size * 1.5);
  for (let at = 0; at < size; at++) {
    const [r, g, b] = [rgba[4 * at]!, rgba[4 * at + 1]!, rgba[4 * at + 2]!];
    planes[at] = 16 + 0.257 * r + 0.504 * g + 0.098 * b;
    const [x, y] = [at % width, Math.floor(at / width)];
    if (x % 2 || y % 2) continue;
    const half = (y / 2) * (width / 2) + x / 2;
    planes[size + half] = 128 - 0.148 * r - 0.291 * g + 0.439 * b;
    planes[size * 1.25 + half] = 128 + 0.439 * r - 0.368 * g - 0.071 * b;
  }
  return planes;
}
