/** Shows parts of a film's picture: the video itself in one element, a copy of another part in a second one. */

/** Pixels of the whole picture. */
export interface Part {
  x: number;
  y: number;
  width: number;
  height: number;
}

export const FRAME = { width: 1280, height: 720 };
export const WHOLE: Part = { x: 0, y: 0, ...FRAME };

const percent = (part: number, whole: number) => `${(100 * part) / whole}%`;

/** Shows the video itself, no copy: its part fills the element as far as it can, in the middle. */
export function showVideo(element: HTMLElement, video: HTMLVideoElement, part: Part): void {
  const frame = document.createElement('div');
  const ratio = part.width / part.height;
  Object.assign(frame.style, {
    position: 'relative',
    overflow: 'hidden',
    aspectRatio: String(ratio),
    width: `min(100cqw, ${100 * ratio}cqh)`,
  });
  Object.assign(video.style, {
    position: 'absolute',
    left: percent(-part.x, part.width),
    top: percent(-part.y, part.height),
    width: percent(FRAME.width, part.width),
    height: percent(FRAME.height, part.height),
  });
  frame.append(video);
  Object.assign(element.style, { containerType: 'size', display: 'grid', placeItems: 'center' });
  element.replaceChildren(frame);
}

/** Copies each new frame, and therefore ends with the video. */
export function copyPart(element: HTMLElement, video: HTMLVideoElement, part: Part): void {
  const canvas = document.createElement('canvas');
  Object.assign(canvas.style, { width: '100%', height: '100%', objectFit: 'contain', display: 'block' });
  element.replaceChildren(canvas);
  const context = canvas.getContext('2d')!;
  let pixels = context.createImageData(1, 1);
  // Drawing straight from the video would keep frames in memory on a computer without a graphics card: half a gigabyte.
  const copy = async () => {
    const frame = new VideoFrame(video);
    try {
      const scale = video.videoWidth / FRAME.width;
      // Even lengths only, because 2 x 2 pixels share a colour.
      const even = (length: number) => 2 * Math.floor((length * scale) / 2);
      const [x, y, width, height] = [even(part.x), even(part.y), even(part.width), even(part.height)];
      if (canvas.width !== width || canvas.height !== height) {
        Object.assign(canvas, { width, height });
        pixels = context.createImageData(width, height);
      }
      const options = { rect: { x, y, width, height }, format: 'RGBA' } as const;
      // Older browsers copy a frame in its own format alone.
      if (frame.format === 'I420' && frame.allocationSize(options) === pixels.data.length) {
        await frame.copyTo(pixels.data, options);
        context.putImageData(pixels, 0, 0);
      } else {
        context.drawImage(frame, x, y, width, height, 0, 0, width, height);
      }
    } finally {
      frame.close();
    }
  };
  const follow = () =>
    video.requestVideoFrameCallback(() => {
      void copy()
        .catch(error => console.error('[playback]', 'a picture could not be copied', error))
        .then(follow);
    });
  follow();
}
