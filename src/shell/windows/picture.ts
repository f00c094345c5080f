import type { EngineSession } from '../engine/session';
import type { Picture, Size } from '../types';

/** Turns a picture into another format with the engine's own means; runs in a window's host page. */
async function convert(png: string, quality: number): Promise<string> {
  const image = await createImageBitmap(await (await fetch(`data:image/png;base64,${png}`)).blob());
  const canvas = document.createElement('canvas');
  canvas.width = image.width;
  canvas.height = image.height;
  canvas.getContext('2d')!.drawImage(image, 0, 0);
  return canvas.toDataURL('image/jpeg', quality).split(',')[1]!;
}

export class EnginePicture implements Picture {
  constructor(
    readonly size: Size,
    private readonly png: string,
    private readonly host: EngineSession,
  ) {}

  async toPNG(): Promise<Uint8Array> {
    return Buffer.from(this.png, 'base64');
  }

  async toJPEG(quality: number): Promise<Uint8Array> {
    const expression = `{ const __name = f => f; (${convert})(${JSON.stringify(this.png)}, ${quality / 100}) }`;
    const { result } = await this.host.send('Runtime.evaluate', {
      expression,
      awaitPromise: true,
      returnByValue: true,
    });
    return Buffer.from(result.value, 'base64');
  }
}
