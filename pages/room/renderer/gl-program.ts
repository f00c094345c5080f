import {
  type AttributeData,
  createAttributeUpdater,
  createVertexBuffers,
  type VertexBuffers,
} from './attributes';
import type { GlTexture } from './gl-texture';
import { compileShaders, linkProgram, type Shaders } from './shader-program';
import { createUniformUpdater, type UniformValue } from './uniforms';
import type { WebglCanvas } from './webgl-canvas';
import type { Gl } from './webgl-context';

export interface ProgramOptions {
  vertex: string;
  fragment: string;
  attributes?: Record<string, AttributeData>;
  uniforms?: Record<string, UniformValue>;
  textures?: Record<string, GlTexture>;
  /** Number of vertices. */
  count?: number;
  mode?: number;
  start?: number;
}

let nextUid = 0;

/** A WebGL program with its uniforms and textures. Changed values are uploaded once, with the next draw. */
export class GlProgram {
  readonly uid = nextUid++;
  readonly gl: Gl;
  readonly vertex: string;
  readonly fragment: string;
  readonly mode: number;
  count: number;
  start: number;
  program: WebGLProgram | null = null;
  attributeUpdater: ((buffers: VertexBuffers) => void) | undefined;
  uniformUpdater: ((values: Record<string, UniformValue>) => void) | undefined;
  uniforms: Record<string, UniformValue>;
  textures: Record<string, GlTexture>;
  private _attributes: Record<string, AttributeData>;
  private _attributeBuffers: VertexBuffers = {};
  /** Changed values, which the next draw uploads. */
  private $uniforms: Record<string, UniformValue> = {};
  private $textures: Record<string, GlTexture> = {};

  constructor(
    readonly owner: WebglCanvas,
    options: ProgramOptions,
  ) {
    const { gl } = owner;
    const {
      attributes = {},
      uniforms = {},
      textures = {},
      count = 3,
      mode = gl.TRIANGLES,
      start = 0,
    } = options;
    this.gl = gl;
    this.vertex = options.vertex.trim();
    this.fragment = options.fragment.trim();
    this._attributes = attributes;
    this.uniforms = uniforms;
    this.textures = textures;
    this.count = count;
    this.mode = mode;
    this.start = start;
    if (!this.vertex) owner.error('Vertex shader not supplied!');
    if (!this.fragment) owner.error('Fragment shader not supplied');
    this.link();
  }

  private link(): void {
    const { gl, owner } = this;
    try {
      this.program = this.createProgram(this.createShader(this.vertex, this.fragment)) ?? null;
    } catch (error) {
      owner.error((error instanceof Error && error.message) || 'Error creating shaderProgram');
    }
    if (!this.program) return;
    this.attributeUpdater = createAttributeUpdater(gl, this.program);
    this.uniformUpdater = createUniformUpdater(gl, this.program);
    this._attributeBuffers = createVertexBuffers(gl, this._attributes);
    this.$uniforms = { ...this.uniforms };
    this.$textures = { ...this.textures };
    owner.logger?.log('_attributes', this._attributes);
    owner.logger?.log('$uniforms', this.$uniforms);
    owner.logger?.log('$textures', this.$textures);
  }

  createShader(vertexSource: string, fragmentSource: string): Shaders {
    return compileShaders(this.gl, vertexSource, fragmentSource);
  }

  createProgram({ vertexShader, fragmentShader }: Partial<Shaders>): WebGLProgram | undefined {
    return vertexShader && fragmentShader && linkProgram(this.gl, { vertexShader, fragmentShader });
  }

  updateTexturesData(): void {
    this.$textures = this.textures;
  }

  updateUniformsData(): void {
    this.$uniforms = this.uniforms;
  }

  setDrawRange(start: number, count: number): void {
    this.start = start;
    this.count = count;
  }

  updateUniforms(values: Record<string, UniformValue>): void {
    this.uniformUpdater?.(values);
  }

  activeTextures(): void {
    this.updateUniforms(this.$textures);
  }

  /**
   * `update` binds its texture to the active unit. `activeTextures` has left the last texture's unit active, and the
   * last texture is updated last, so every unit ends up with its own texture.
   */
  updateTextures(): void {
    for (const texture of Object.values(this.$textures)) texture.update();
  }

  use(canvas: WebglCanvas): void {
    if (!this.program || canvas.currentProgramIndex !== this.uid) return;
    this.gl.useProgram(this.program);
    this.activeTextures();
  }

  draw(): void {
    if (!this.program) return;
    this.attributeUpdater?.(this._attributeBuffers);
    this.updateUniforms(this.$uniforms);
    this.updateTextures();
    this.gl.drawArrays(this.mode, this.start, this.count);
    this.reset();
  }

  reset(): void {
    this.$uniforms = {};
    this.$textures = {};
  }

  destroy(): void {
    for (const texture of Object.values(this.textures)) texture.clear();
    for (const { buffer } of Object.values(this._attributeBuffers)) this.gl.deleteBuffer(buffer);
    this._attributes = {};
    this._attributeBuffers = {};
    this.uniforms = {};
    this.textures = {};
    this.reset();
    this.gl.deleteProgram(this.program);
    this.program = null;
  }
}
