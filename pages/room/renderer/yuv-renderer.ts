/**
 * Draws the frames of a player on a canvas, for pages that pass such renderers to their player as its `renderpool`. Frames
 * come as YUV planes, as the decoder has them. The graphics card converts them to RGB and shows one region of the picture.
 * On a computer without a graphics card, this takes three times the processor time of `pages/kit/film-picture.ts`.
 */
import { GlProgram } from './gl-program';
import { GlTexture } from './gl-texture';
import { type CanvasOptions, WebglCanvas } from './webgl-canvas';

const CORNERS_X = [1, -1, 1, -1];
const CORNERS_Y = [1, 1, -1, -1];
/** Texture coordinates of the four corners, in the same order. A picture's first row is its top. */
const TEXTURE_CORNERS = [
  [1, 0, 0, 1],
  [0, 0, 0, 1],
  [1, 1, 0, 1],
  [0, 1, 0, 1],
];

const createVertexSource = (coordinatesExpression: string) => `
attribute vec2 a_position;
attribute vec4 a_texCoord;
${coordinatesExpression === 'a_texCoord' ? '' : 'uniform mat4 u_texMatrix;'}
varying mediump vec2 v_textureCoord;
void main() {
  gl_Position = vec4(a_position, 0.0, 1.0);
  v_textureCoord = (${coordinatesExpression}).xy;
}`;

/** Converts YUV to RGB by BT.601 with limited range: black is 16, white 235. */
const FRAGMENT_SHADER = `
precision mediump float;
uniform sampler2D y_sampler;
uniform sampler2D u_sampler;
uniform sampler2D v_sampler;
varying mediump vec2 v_textureCoord;
void main() {
  float y = 1.1643828125 * texture2D(y_sampler, v_textureCoord).r;
  float u = texture2D(u_sampler, v_textureCoord).r;
  float v = texture2D(v_sampler, v_textureCoord).r;
  gl_FragColor = vec4(
    y + 1.59602734375 * v - 0.87078515625,
    y - 0.39176171875 * u - 0.81296875 * v + 0.52959375,
    y + 2.017234375 * u - 1.081390625,
    1.0
  );
}`;

const WHOLE_PICTURE_MATRIX = [1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 0.1, 0, 0, 0, 0, 1];

export class YuvProgram extends GlProgram {
  constructor(canvas: WebglCanvas, flipX = false, coordinatesExpression = 'a_texCoord') {
    const { gl } = canvas;
    const createPlaneTexture = () => new GlTexture(canvas, { internalformat: gl.LUMINANCE });
    super(canvas, {
      vertex: createVertexSource(coordinatesExpression),
      fragment: FRAGMENT_SHADER,
      mode: gl.TRIANGLE_STRIP,
      count: 4,
      attributes: {
        a_position: CORNERS_X.map((x, index) => [flipX ? -x : x, CORNERS_Y[index]!]),
        a_texCoord: TEXTURE_CORNERS,
      },
      uniforms: coordinatesExpression === 'a_texCoord' ? {} : { u_texMatrix: WHOLE_PICTURE_MATRIX },
      textures: {
        y_sampler: createPlaneTexture(),
        u_sampler: createPlaneTexture(),
        v_sampler: createPlaneTexture(),
      },
    });
  }

  get Y(): GlTexture {
    return this.textures.y_sampler!;
  }
  get U(): GlTexture {
    return this.textures.u_sampler!;
  }
  get V(): GlTexture {
    return this.textures.v_sampler!;
  }

  /** Keeps references to the caller's planes, no copies: the next draw shows what they hold by then. */
  fill(
    _frameWidth: number,
    frameHeight: number,
    data: Uint8Array,
    ySize = 0,
    uvSize = 0,
  ): ScissorHandle | undefined {
    const halfHeight = Math.floor(frameHeight / 2);
    this.Y.fill(ySize / frameHeight, frameHeight, data.subarray(0, ySize));
    this.U.fill(uvSize / halfHeight, halfHeight, data.subarray(ySize, ySize + uvSize));
    this.V.fill(uvSize / halfHeight, halfHeight, data.subarray(ySize + uvSize));
    this.updateTexturesData();
    return undefined;
  }
}

export interface ScissorHandle {
  /** In pixels of the picture; false when nothing has changed. */
  scissor(x: number, y: number, width: number, height: number): boolean;
}

/** Shows one region of the picture. */
export class ScissorYuvProgram extends YuvProgram {
  private _cacheScissor: number[] = [];

  constructor(canvas: WebglCanvas, flipX = false) {
    super(canvas, flipX, 'u_texMatrix * a_texCoord');
  }

  override fill(...frame: Parameters<YuvProgram['fill']>): ScissorHandle {
    super.fill(...frame);
    const [frameWidth, frameHeight] = frame;
    return { scissor: (...region) => this.showRegion(region, frameWidth, frameHeight) };
  }

  private showRegion(region: number[], frameWidth: number, frameHeight: number): boolean {
    if (region.every((value, index) => value === this._cacheScissor[index])) return false;
    this._cacheScissor = region;
    const [left, top, width, height] = region.map((value, index) =>
      Math.min(value / (index % 2 ? frameHeight : frameWidth), 1),
    ) as [number, number, number, number];
    this.uniforms.u_texMatrix = [width, 0, 0, 0, 0, height, 0, 0, 1, 1, 1, 0, left, top, 1, 0];
    this.updateUniformsData();
    return true;
  }
}

export interface YuvOptions extends CanvasOptions {
  /** Left, top, width and height of what is shown, in pixels of a picture with 720 lines. */
  scissor?: readonly (number | string)[];
  /** Mirrors the picture horizontally. */
  flipX?: boolean;
}

const REFERENCE_HEIGHT = 720;

export class YuvRenderer extends WebglCanvas {
  playerProgram: YuvProgram;
  private readonly referenceRegion: readonly number[];
  private readonly yuvOptions: YuvOptions;

  constructor(options: YuvOptions) {
    const yuvOptions: YuvOptions = { backgroundColor: [0, 0, 0, 1], ...options };
    super(yuvOptions);
    this.yuvOptions = yuvOptions;
    this.referenceRegion = (yuvOptions.scissor ?? []).slice(0, 4).map(Number);
    this.playerProgram = this.makeProgram();
    // A computer that was asleep may have lost everything on its graphics card. The WebGL program is then made again.
    this.$canvas.addEventListener('webglcontextlost', event => event.preventDefault());
    this.$canvas.addEventListener('webglcontextrestored', () => {
      this.programs.length = 0;
      this.viewport(0, 0, this.options.width, this.options.height);
      this.playerProgram = this.makeProgram();
    });
  }

  private makeProgram(): YuvProgram {
    const { scissor, flipX = false } = this.yuvOptions;
    const program = scissor ? new ScissorYuvProgram(this, flipX) : new YuvProgram(this, flipX);
    if (!program.program) this.error('Error PlayerProgram initializes failed');
    return program;
  }

  /** Takes over the next picture. */
  fill(
    frameWidth: number,
    frameHeight: number,
    data: Uint8Array,
    ySize: number,
    uvSize: number,
  ): ScissorHandle | undefined {
    const handle = this.playerProgram.fill(frameWidth, frameHeight, data, ySize, uvSize);
    if (!handle || this.referenceRegion.length < 4) return handle;
    const scale = frameHeight / REFERENCE_HEIGHT;
    const [x, y, width, height] = this.referenceRegion.map(value => value * scale) as [
      number,
      number,
      number,
      number,
    ];
    handle.scissor(x, y, width, height);
    return handle;
  }

  /** Draws the last picture again if there is no new one. */
  override render(): void {
    super.render(this.playerProgram);
  }
}

/** `target` is a canvas, its selector, or options. */
export const createYuvRenderer = (target: string | HTMLElement | YuvOptions): YuvRenderer =>
  new YuvRenderer(
    typeof target === 'string' || target instanceof HTMLElement
      ? { $canvas: target as HTMLCanvasElement }
      : target,
  );
