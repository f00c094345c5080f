/** Shows parts of a film's picture: the video itself in one element, a copy of another part in a second one. */

/** In pixels of a picture that is 720 high, whatever size the film has. */
export interface Part {
  x: number;
  y: number;
  width: number;
  height: number;
}
/** Whether a part keeps its shape, or is stretched over its element. */
type Fit = 'contain' | 'fill';

const REFERENCE_HEIGHT = 720;
export const WHOLE_PICTURE: Part = { x: 0, y: 0, width: Number.POSITIVE_INFINITY, height: REFERENCE_HEIGHT };

/** Returns the part in pixels of a picture of this size. All lengths are even, because 2 x 2 pixels share a colour. */
function scalePart(width: number, height: number, part: Part): Part {
  const scale = height / REFERENCE_HEIGHT;
  const toEvenPixels = (length: number, longest: number) =>
    2 * Math.floor(Math.min(length * scale, longest) / 2);
  const [x, y] = [toEvenPixels(part.x, width), toEvenPixels(part.y, height)];
  return { x, y, width: toEvenPixels(part.width, width - x), height: toEvenPixels(part.height, height - y) };
}

const createFillingStyle = (fit: Fit) => ({
  display: 'block',
  width: '100%',
  height: '100%',
  objectFit: fit,
});

/** Shows the video itself, no copy. */
export function showVideo(element: HTMLElement, video: HTMLVideoElement, part: Part, fit: Fit): void {
  Object.assign(video.style, createFillingStyle('fill'));
  Object.assign(element.style, { containerType: 'size', display: 'grid', placeItems: 'center' });
  // This event tells the size of each new film.
  video.addEventListener('resize', () => {
    const { x, y, width, height } = scalePart(video.videoWidth, video.videoHeight, part);
    video.style.setProperty('object-view-box', `xywh(${x}px ${y}px ${width}px ${height}px)`);
    if (fit === 'fill') return;
    // The video gets the part's shape. With `object-fit: contain`, the film would also be seen beside the part.
    const ratio = width / height;
    video.style.width = `min(100%, ${100 * ratio}cqh)`;
    video.style.height = `min(100%, ${100 / ratio}cqw)`;
  });
  element.replaceChildren(video);
}

/** Copies each new frame, and therefore ends with the video. */
export function copyPart(element: Element, video: HTMLVideoElement, part: Part, fit: Fit): void {
  const canvas = document.createElement('canvas');
  Object.assign(canvas.style, createFillingStyle(fit));
  element.replaceChildren(canvas);
  const context = canvas.getContext('2d')!;
  let pixels = context.createImageData(1, 1);
  // Drawing straight from the video would keep frames in memory on a computer without a graphics card: half a gigabyte.
  const copyFrame = async () => {
    const frame = new VideoFrame(video);
    try {
      // The frames of some films are a few pixels narrower than their video: 848 x 480 is shown as 853 x 480.
      const frameSize = frame.visibleRect!;
      const { x, y, width, height } = scalePart(frameSize.width, frameSize.height, part);
      if (canvas.width !== width || canvas.height !== height) {
        Object.assign(canvas, { width, height });
        pixels = context.createImageData(width, height);
      }
      if (frame.format === 'I420') {
        await frame.copyTo(pixels.data, { rect: { x, y, width, height }, format: 'RGBA' });
        context.putImageData(pixels, 0, 0);
      } else {
        context.drawImage(frame, x, y, width, height, 0, 0, width, height);
      }
    } finally {
      frame.close();
    }
  };
  const copyNextFrame = () =>
    video.requestVideoFrameCallback(() => {
      void copyFrame()
        .catch(error => console.error('[film]', 'a picture could not be copied', error))
        .then(copyNextFrame);
    });
  copyNextFrame();
}
