import type { EngineSession } from '../engine/session';
import { ShellError } from '../tools/errors';
import { scriptOf } from '../tools/script-of';
import { within } from '../tools/time-limit';
import type { Picture, Rectangle, Size } from '../types';
import type { Host } from './host';

/** The first capture of a window that has just been minimised never arrives, but the next one does. */
const FIRST_PICTURE_LIMIT_MS = 1500;
const PICTURE_LIMIT_MS = 10_000;

/** Cuts the area out of the window's picture, with the engine's own means; runs in the window's host page. */
async function cut(png: string, area: Rectangle, type: string, quality?: number) {
  const image = await createImageBitmap(await (await fetch(`data:image/png;base64,${png}`)).blob());
  // The picture is in pixels of the screen, the area is in CSS pixels. They differ at 125 %.
  const scale = devicePixelRatio;
  const canvas = document.createElement('canvas');
  canvas.width = Math.round(area.width * scale);
  canvas.height = Math.round(area.height * scale);
  canvas.getContext('2d')!.drawImage(image, -Math.round(area.x * scale), -Math.round(area.y * scale));
  return canvas.toDataURL(type, quality).split(',')[1]!;
}

/** A part of a window's picture. */
class EnginePicture implements Picture {
  constructor(
    private readonly png: string,
    private readonly windowSize: Size,
    private readonly area: Rectangle,
    private readonly hostSession: EngineSession,
  ) {}

  get size(): Size {
    return { width: this.area.width, height: this.area.height };
  }

  async toPNG(): Promise<Uint8Array> {
    const { windowSize, area } = this;
    const isWhole = area.width === windowSize.width && area.height === windowSize.height;
    return isWhole ? Buffer.from(this.png, 'base64') : this.cut('image/png');
  }

  toJPEG(quality: number): Promise<Uint8Array> {
    return this.cut('image/jpeg', quality / 100);
  }

  private async cut(...format: [type: string, quality?: number]): Promise<Uint8Array> {
    const expression = scriptOf(cut, this.png, this.area, ...format);
    const { result } = await this.hostSession.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    return Buffer.from(result.value, 'base64');
  }
}

/**
 * Always takes the whole window, without the engine's own `clip`. While the engine takes a clip, even one of the whole
 * window, clicks miss their page, or hit it in another place.
 */
export async function takePicture(
  host: Host,
  windowSize: Size,
  area = { x: 0, y: 0, ...windowSize },
): Promise<Picture> {
  // The views above the page are hidden until the picture has come. A less compressed picture comes sooner.
  const take = () => host.session.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true });
  const whenFirstCaptured = take();
  // The picture of a window on the screen is only late. A second capture would take a slow computer even longer.
  const nextCapture = () => (host.mode === 'minimized' ? take() : whenFirstCaptured);
  const picture =
    (await within(whenFirstCaptured, FIRST_PICTURE_LIMIT_MS)) ??
    (await within(nextCapture(), PICTURE_LIMIT_MS));
  if (!picture) throw new ShellError('refused', 'the window is drawn no more');
  return new EnginePicture(picture.data, windowSize, area, host.session);
}
