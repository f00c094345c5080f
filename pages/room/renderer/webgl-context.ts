/** Creates a canvas's WebGL context, version 2 if possible. What version 1 lacks is taken from its extensions. */

/** Members that WebGL 1 lacks are looked up before they are used. */
export type Gl = WebGL2RenderingContext;
type Extension = Record<string, unknown>;

const CONTEXT_NAMES = ['webgl2', 'webgl', 'experimental-webgl', 'webkit-3d', 'moz-webgl'];

const EXTENSIONS = {
  webgl2: ['EXT_color_buffer_float', 'OES_texture_float_linear'],
  webgl1: [
    'OES_texture_float',
    'OES_texture_float_linear',
    'OES_texture_half_float',
    'OES_texture_half_float_linear',
    'OES_element_index_uint',
    'OES_standard_derivatives',
    'EXT_sRGB',
    'WEBGL_depth_texture',
    'WEBGL_draw_buffers',
  ],
};

/** For each function, the WebGL 1 extension that has it, and its name there. */
const DRAWING_FUNCTIONS = {
  vertexAttribDivisor: ['ANGLE_instanced_arrays', 'vertexAttribDivisorANGLE'],
  drawArraysInstanced: ['ANGLE_instanced_arrays', 'drawArraysInstancedANGLE'],
  drawElementsInstanced: ['ANGLE_instanced_arrays', 'drawElementsInstancedANGLE'],
  createVertexArray: ['OES_vertex_array_object', 'createVertexArrayOES'],
  bindVertexArray: ['OES_vertex_array_object', 'bindVertexArrayOES'],
  deleteVertexArray: ['OES_vertex_array_object', 'deleteVertexArrayOES'],
  drawBuffers: ['WEBGL_draw_buffers', 'drawBuffersWEBGL'],
} as const;
export type DrawingFunctions = Partial<Pick<Gl, keyof typeof DRAWING_FUNCTIONS>>;

export function createContext(
  canvas: HTMLCanvasElement,
  preserveDrawingBuffer: boolean,
): { gl: Gl; isWebgl2: boolean } | undefined {
  for (const name of CONTEXT_NAMES) {
    // A video has no edges to smooth, and antialiasing would take a quarter of a weak computer's drawing time.
    const gl = canvas.getContext(name, { preserveDrawingBuffer, antialias: false });
    if (gl) return { gl: gl as Gl, isWebgl2: name === 'webgl2' };
  }
  return undefined;
}

export class Extensions {
  readonly loaded: Record<string, Extension> = {};

  constructor(
    private readonly gl: Gl,
    isWebgl2: boolean,
  ) {
    for (const name of isWebgl2 ? EXTENSIONS.webgl2 : EXTENSIONS.webgl1) this.get(name);
  }

  get(name: string): Extension | null {
    const extension = this.loaded[name] ?? (this.gl.getExtension(name) as Extension | null);
    if (extension) this.loaded[name] = extension;
    return extension;
  }

  findDrawingFunctions(): DrawingFunctions {
    const entries = Object.entries(DRAWING_FUNCTIONS).map(([name, [extension, extensionMethod]]) => {
      const nativeMethod = (this.gl as DrawingFunctions)[name as keyof DrawingFunctions];
      const owner = nativeMethod ? this.gl : this.get(extension);
      const method = nativeMethod ?? (owner as Extension | null)?.[extensionMethod];
      return [name, typeof method === 'function' ? method.bind(owner) : undefined];
    });
    return Object.fromEntries(entries);
  }

  readParameters(): { maxTextureUnits: number; maxAnisotropy: number } {
    const { gl } = this;
    const anisotropy = this.get('EXT_texture_filter_anisotropic');
    return {
      maxTextureUnits: gl.getParameter(gl.MAX_COMBINED_TEXTURE_IMAGE_UNITS),
      maxAnisotropy: anisotropy ? gl.getParameter(anisotropy.MAX_TEXTURE_MAX_ANISOTROPY_EXT as number) : 0,
    };
  }
}
