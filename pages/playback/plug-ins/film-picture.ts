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

/** As large as the element allows, in the middle. No copy is made. */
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

/** Ends with the video: without new frames nothing is drawn. */
export function copyPart(element: HTMLElement, video: HTMLVideoElement, part: Part): void {
  const canvas = document.createElement('canvas');
  canvas.width = part.width;
  canvas.height = part.height;
  Object.assign(canvas.style, { width: '100%', height: '100%', objectFit: 'contain', display: 'block' });
  element.replaceChildren(canvas);
  const context = canvas.getContext('2d')!;
  const draw = () => {
    const scale = video.videoWidth / FRAME.width;
    const [x, y, width, height] = [part.x, part.y, part.width, part.height].map(value => value * scale);
    context.drawImage(video, x!, y!, width!, height!, 0, 0, part.width, part.height);
    video.requestVideoFrameCallback(draw);
  };
  video.requestVideoFrameCallback(draw);
}
