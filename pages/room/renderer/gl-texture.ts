import type { WebglCanvas } from './webgl-canvas';
import type { Gl } from './webgl-context';

type Pixels = ArrayBufferView | HTMLImageElement;

export interface TextureOptions {
  min: number;
  mag: number;
  wrapS: number;
  wrapT: number;
  flipY: boolean;
  /** 1 takes rows of any width. */
  unpackAlignment: number;
  level: number;
  /** Also the format of the uploaded pixels. */
  internalformat: number;
  /** The width of the texture's border, which WebGL accepts only as 0. */
  depth: number;
  type: number;
}

const createDefaultOptions = (gl: Gl): TextureOptions => ({
  min: gl.LINEAR,
  mag: gl.LINEAR,
  wrapS: gl.CLAMP_TO_EDGE,
  wrapT: gl.CLAMP_TO_EDGE,
  flipY: false,
  unpackAlignment: 1,
  level: 0,
  internalformat: gl.RGBA,
  depth: 0,
  type: gl.UNSIGNED_BYTE,
});

/** A texture, with the pixels for its next update. */
export class GlTexture {
  readonly gl: Gl;
  readonly options: TextureOptions;
  texture: WebGLTexture | null;
  data: { image?: Pixels; width: number; height: number } = { width: 0, height: 0 };

  constructor(canvas: WebglCanvas, options: Partial<TextureOptions> = {}) {
    const { gl } = canvas;
    this.gl = gl;
    this.options = { ...createDefaultOptions(gl), ...options };
    this.texture = gl.createTexture();
    if (!this.texture) canvas.error('Error creating texture');
    gl.bindTexture(gl.TEXTURE_2D, this.texture);
    this.applyOptions();
  }

  private applyOptions(): void {
    const { gl, options } = this;
    if (options.flipY) gl.pixelStorei(gl.UNPACK_FLIP_Y_WEBGL, options.flipY);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MIN_FILTER, options.min);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_MAG_FILTER, options.mag);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_S, options.wrapS);
    gl.texParameteri(gl.TEXTURE_2D, gl.TEXTURE_WRAP_T, options.wrapT);
    gl.pixelStorei(gl.UNPACK_ALIGNMENT, options.unpackAlignment);
  }

  fill(width: number, height: number, image: Pixels): this;
  fill(picture: { image?: Pixels; width?: number; height?: number }): this | undefined;
  fill(
    widthOrPicture: number | { image?: Pixels; width?: number; height?: number },
    height = 0,
    image?: Pixels,
  ): this | undefined {
    const picture =
      typeof widthOrPicture === 'number' ? { width: widthOrPicture, height, image } : widthOrPicture;
    if (!picture.image) return undefined;
    this.data = { width: 0, height: 0, ...picture };
    return this;
  }

  update(): void {
    const { gl, options } = this;
    const { image } = this.data;
    if (!image) return;
    const isElement = image instanceof HTMLImageElement;
    const width = this.data.width || (isElement ? image.naturalWidth : 0);
    const height = this.data.height || (isElement ? image.naturalHeight : 0);
    const { level, internalformat: format, depth, type } = options;
    gl.bindTexture(gl.TEXTURE_2D, this.texture);
    // Only WebGL 2 accepts an element together with a size.
    if (isElement) gl.texImage2D(gl.TEXTURE_2D, level, format, format, type, image);
    else gl.texImage2D(gl.TEXTURE_2D, level, format, width, height, depth, format, type, image);
  }

  clear(): void {
    this.gl.deleteTexture(this.texture);
    this.texture = null;
    this.data = { width: 0, height: 0 };
  }
}
